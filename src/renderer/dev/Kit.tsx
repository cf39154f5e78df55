/*
 * Draws one page of samples, in titled sections that are fed with fixed values and with the diff
 * and the text from `data.ts`. `Kit` mounts the sections, and each wraps its samples in `Spec`,
 * mostly with a `Row` for those that belong side by side. Two sections hold state, `Fields` and
 * `Floating`, each its own, so trying a control in one leaves the other as it was. The settings
 * panel is mounted as it is, without props.
 */
import {
  ArrowUp,
  ArrowUpRight,
  Bot,
  Check,
  ChevronDown,
  FileText,
  Paperclip,
  Play,
  RefreshCw,
  Reply,
  Square,
  Trash2,
} from 'lucide-react'
import { useRef, useState, type ReactNode } from 'react'
import { TIERS } from '../../shared/settings.ts'
import { AgentChip } from '../src/components/AgentChip.tsx'
import { Button } from '../src/kit/Button.tsx'
import { ChangeBadge } from '../src/kit/ChangeBadge.tsx'
import { Checkbox } from '../src/kit/Checkbox.tsx'
import { Chip } from '../src/kit/Chip.tsx'
import { Composer } from '../src/kit/Composer.tsx'
import { Count } from '../src/kit/Count.tsx'
import { Dialog } from '../src/kit/Dialog.tsx'
import { DialogFoot } from '../src/kit/DialogFoot.tsx'
import { DiffCounts } from '../src/components/DiffCounts.tsx'
import { EmptyState } from '../src/kit/EmptyState.tsx'
import { FieldError } from '../src/kit/FieldError.tsx'
import { FileDiffCard } from '../src/components/FileDiffCard.tsx'
import { Input } from '../src/kit/Input.tsx'
import { Kbd } from '../src/kit/Kbd.tsx'
import { Label } from '../src/kit/Label.tsx'
import { Loading } from '../src/kit/Loading.tsx'
import { Markdown } from '../src/kit/Markdown.tsx'
import { MenuItem } from '../src/kit/MenuItem.tsx'
import { MenuLine } from '../src/kit/MenuLine.tsx'
import { Meter } from '../src/kit/Meter.tsx'
import { Notice } from '../src/kit/Notice.tsx'
import { OutputBlock } from '../src/kit/OutputBlock.tsx'
import { Popup } from '../src/kit/Popup.tsx'
import { ProviderDot } from '../src/components/ProviderDot.tsx'
import { Radio } from '../src/kit/Radio.tsx'
import { RUN_STATE_STYLE, RunStateBadge } from '../src/components/RunStateBadge.tsx'
import { Segmented } from '../src/kit/Segmented.tsx'
import { Select } from '../src/kit/Select.tsx'
import { Sheet } from '../src/kit/Sheet.tsx'
import { Skeleton } from '../src/kit/Skeleton.tsx'
import { Spinner } from '../src/kit/Spinner.tsx'
import { SplitButton } from '../src/kit/SplitButton.tsx'
import { Switch } from '../src/kit/Switch.tsx'
import { Tabs } from '../src/kit/Tabs.tsx'
import { Textarea } from '../src/kit/Textarea.tsx'
import { TierPill } from '../src/components/TierPill.tsx'
import { toast, ToastHost } from '../src/kit/toast.tsx'
import { Tooltips } from '../src/kit/Tooltips.tsx'
import { McpSettingsPanel } from '../src/features/settings/mcp/McpSettingsPanel.tsx'
import { ask, AskHost } from '../src/kit/ask.tsx'
import { parseDiff } from '../src/lib/diff.ts'
import { diff, document as text } from './data.ts'

/**
 * Each entry becomes one row in `Buttons`, with `variant` as its React key, so no variant may
 * stand here twice. `as const` keeps the names as literal types; without it `variant` would widen
 * to `string`. `Icon` has a capital because JSX takes a lower-case name for an HTML tag.
 */
const VARIANTS = [
  { variant: 'primary', Icon: Check, label: 'Save changes' },
  { variant: 'secondary', Icon: ArrowUp, label: 'Push' },
  { variant: 'ghost', Icon: RefreshCw, label: 'Refresh' },
  { variant: 'danger', Icon: Square, label: 'Stop' },
  { variant: 'gradient', Icon: ArrowUpRight, label: 'Apply to main' },
] as const

/** Every component of the kit in its states, to compare and to try. */
export function Kit() {
  // The sections fill the two columns row by row in the order written: Button beside Marks, Fields
  // beside Floating, Blocks beside Reading, then MCP servers. The grid takes its parent's height
  // and scrolls within it. `AskHost` and `ToastHost` come from the same modules as `ask` and
  // `toast`, which `Floating` calls as plain functions without rendering anything for them itself.
  return (
    <div className="grid h-full grid-cols-2 content-start gap-x-10 gap-y-5 overflow-y-auto px-8 py-6">
      <Buttons />
      <Marks />
      <Fields />
      <Floating />
      <Blocks />
      <Reading />
      <Spec title="MCP servers">
        <McpSettingsPanel />
      </Spec>
      <AskHost />
      <ToastHost />
      <Tooltips />
    </div>
  )
}

/**
 * `min-w-0` sets the section's least width to zero, so that a long line in a diff or an output
 * does not decide how wide the section must be.
 */
function Spec({ title, children }: { readonly title: string; readonly children: ReactNode }) {
  return (
    <section className="min-w-0">
      <h2 className="mb-2.5 border-b border-line pb-2 font-title">{title}</h2>
      <div className="grid gap-2.5">{children}</div>
    </section>
  )
}

/**
 * Samples that don't fit on one line wrap onto the next instead of being squeezed.
 */
function Row({ children }: { readonly children: ReactNode }) {
  return <div className="flex flex-wrap items-center gap-3">{children}</div>
}

/**
 * Every variant is shown four times in the same order: plain, disabled, busy and small. With five
 * variants that makes twenty buttons, and a new entry in `VARIANTS` adds its four by itself. The
 * last row holds what the pattern leaves out: buttons with an icon alone, which carry a `title` in
 * place of a label, split buttons put together from two ordinary ones, and a label with a hotkey.
 * None has a click handler.
 */
function Buttons() {
  return (
    <Spec title="Button">
      {VARIANTS.map(({ variant, Icon, label }) => (
        <Row key={variant}>
          <Button variant={variant} icon={<Icon />}>
            {label}
          </Button>
          <Button variant={variant} icon={<Icon />} disabled>
            {label}
          </Button>
          <Button variant={variant} icon={<Icon />} busy>
            {label}
          </Button>
          <Button variant={variant} icon={<Icon />} size="sm">
            {label}
          </Button>
        </Row>
      ))}
      <Row>
        <Button variant="ghost" size="icon" title="Delete task" icon={<Trash2 />} />
        <Button variant="ghost" size="icon" title="Delete task" icon={<Trash2 />} busy />
        <Button variant="ghost" size="icon-sm" title="Delete task" icon={<Trash2 />} />
        <SplitButton>
          <Button variant="primary" icon={<Play />}>
            Run
          </Button>
          <Button variant="primary" title="Run with a specific worker" icon={<ChevronDown />} />
        </SplitButton>
        <SplitButton>
          <Button icon={<Play />}>Run again</Button>
          <Button title="Run with a specific worker" icon={<ChevronDown />} />
        </SplitButton>
        <Button variant="primary">
          Create task <Kbd>⌘↵</Kbd>
        </Button>
      </Row>
    </Spec>
  )
}

/**
 * The badges of run states and the tier pills are drawn from the tables the app itself uses, so a
 * state or tier added there turns up here without a change. `Object.keys` is typed as `string[]`,
 * hence the cast back to the keys of the table. The other marks are written out by hand with fixed
 * values.
 */
function Marks() {
  return (
    <Spec title="Marks">
      <Row>
        {(Object.keys(RUN_STATE_STYLE) as (keyof typeof RUN_STATE_STYLE)[]).map((state) => (
          <RunStateBadge key={state} state={state} />
        ))}
      </Row>
      <Row>
        <AgentChip provider="claude" label="Sonnet 5.5" />
        <AgentChip provider="codex" label="Sol 6.1" />
        <AgentChip provider="gemini" label="Gemini 4" />
        <AgentChip provider="cursor" label="Composer 2.5" />
        <AgentChip provider="openrouter" label="Mixture 8" />
        <ProviderDot provider="claude" />
      </Row>
      <Row>
        <Chip icon={<FileText />}>Plan</Chip>
        <Chip mono>api</Chip>
        <Chip mono className="text-success">
          9f3c2e1
        </Chip>
        <Chip tone="waiting">5 uncommitted</Chip>
        <Chip tone="accent" icon={<ArrowUp />}>
          1 unpushed
        </Chip>
        <Chip tone="success" icon={<Check />}>
          clean
        </Chip>
      </Row>
      <Row>
        {TIERS.map(({ id }) => (
          <TierPill key={id} tier={id} />
        ))}
      </Row>
      <Row>
        <Kbd>⌘K</Kbd>
        <Count value={3} />
        <Count value={2} ask />
        <DiffCounts insertions={74} deletions={9} />
        <ChangeBadge letter="A" />
        <ChangeBadge letter="M" />
        <ChangeBadge letter="D" />
        <Spinner className="text-running" />
        <Spinner size={16} />
        <Meter percent={38} className="w-20" />
        <Meter percent={81} className="w-20" />
        <Meter percent={96} className="w-20" />
      </Row>
    </Spec>
  )
}

function Fields() {
  // One flag drives both checkboxes, both radios and both switches, so each pair shows its two
  // states at once. While it is true, the first of each pair is on and the second off. Ticking the
  // second checkbox reports `true`, which is stored as `false`, and all three pairs swap.
  const [on, setOn] = useState(true)
  // The type is spelled out because `useState('consult')` alone would infer `string`.
  const [mode, setMode] = useState<'consult' | 'agent'>('consult')
  // `as const` keeps the values as literals, so that they fit the type of `mode`.
  const modes = [
    { value: 'consult', label: 'Consult' },
    { value: 'agent', label: 'Agent', icon: <Bot /> },
  ] as const
  // Typed text is not kept in this component's state: the inputs get at most a starting value. The
  // select is given a fixed value, a single option and a handler that does nothing. The ids
  // `title` and `folder` tie labels to their inputs and must stay unique on the page.
  return (
    <Spec title="Fields">
      <div className="grid grid-cols-2 gap-x-4 gap-y-3">
        <div>
          <Label htmlFor="title" hint="Optional, generated by AI if empty">
            Title
          </Label>
          <Input id="title" placeholder="Leave empty to generate" />
        </div>
        <div>
          <Label htmlFor="folder">Documents folder</Label>
          <Input id="folder" defaultValue="../plans" aria-invalid />
          <FieldError>Use a relative folder without .. or .git paths.</FieldError>
        </div>
        <div>
          <Label>Disabled</Label>
          <Input defaultValue="ferry-booking" disabled />
        </div>
        <div>
          <Label hint="after each review">Max fix rounds</Label>
          <Select value="2" onChange={() => undefined} aria-label="Max fix rounds">
            <option>2</option>
          </Select>
        </div>
      </div>
      <Textarea rows={2} placeholder="Describe what you want done…" />
      <Composer
        actions={
          <>
            <Button variant="ghost" size="icon-sm" title="Attach" icon={<Paperclip />} />
            <Button variant="ghost" size="icon-sm" title="Send" icon={<Reply />} disabled />
          </>
        }
      >
        <Textarea bare rows={1} placeholder="Steer the agent — your message is delivered right away…" />
      </Composer>
      <Row>
        <Checkbox checked={on} onChange={setOn}>
          Start right away
        </Checkbox>
        <Checkbox checked={!on} onChange={(checked) => setOn(!checked)} hint="The next fix goes one tier up.">
          Escalate worker tier
        </Checkbox>
        <Radio name="account" checked={on} onSelect={() => setOn(true)}>
          work
        </Radio>
        <Radio name="account" checked={!on} onSelect={() => setOn(false)}>
          System login
        </Radio>
        <Switch label="Keep awake" checked={on} onChange={setOn} />
        <Switch label="Keep awake" checked={!on} onChange={(checked) => setOn(!checked)} />
        <Segmented label="Chat mode" segments={modes} value={mode} onChange={setMode} />
      </Row>
    </Spec>
  )
}

function Floating() {
  // One value for all three, so at most one of dialog, sheet and menu is open; opening another
  // replaces it.
  const [open, setOpen] = useState<'dialog' | 'sheet' | 'menu' | null>(null)
  // The popup gets the ref itself and not its element, which is still null during the first
  // render.
  const menu = useRef<HTMLButtonElement>(null)
  // Takes no arguments, so it fits every handler below whatever that passes on. As `onChange` of
  // the tabs in the sheet it ignores the chosen id and closes the sheet.
  const close = (): void => setOpen(null)
  // The menu button toggles: a click while the menu is open sets `null`. `ask` answers later with
  // a promise; its result picks the text of the toast, and a rejection goes to `toast.error`
  // through the second argument of `then`. `void` marks that the click handler does not wait for
  // it.
  return (
    <Spec title="Floating">
      <Row>
        <Button onClick={() => setOpen('dialog')}>Dialog</Button>
        <Button onClick={() => setOpen('sheet')}>Sheet</Button>
        <Button ref={menu} aria-expanded={open === 'menu'} onClick={() => setOpen(open === 'menu' ? null : 'menu')}>
          Menu
        </Button>
        <Button
          onClick={() =>
            void ask({
              title: 'Discard the changes?',
              description: 'The worktree and its branch are deleted.',
              confirm: 'Discard',
              danger: true,
            }).then((yes) => toast(yes ? 'Discarded' : 'Kept'), toast.error)
          }
        >
          Ask
        </Button>
        <Button
          onClick={() => {
            // One click raises all four kinds, to be compared together: plain, success, error and
            // one with an action.
            toast('Refund rules for cancelled return tickets', {
              description: 'Should a half-used ticket be refunded?',
            })
            toast.success('Pushed', { description: 'main → origin/main' })
            toast.error('Could not move task', { description: 'Column has changed. Refresh the task order.' })
            // The action's handler is `close`, so Undo here touches nothing but `open`.
            toast('Hid infra', {
              description: 'Show it again in Project settings → Repositories.',
              action: { label: 'Undo', onClick: close },
            })
          }}
        >
          Toasts
        </Button>
      </Row>
      <Dialog
        open={open === 'dialog'}
        onClose={close}
        title="Stop running agents?"
        description="Agents are working on “Keep sailings readable offline”. Moving it to Backlog stops them."
        foot={
          <DialogFoot note="Nothing is lost.">
            <Button onClick={close}>Keep running</Button>
            <Button variant="danger" onClick={close}>
              Stop and move
            </Button>
          </DialogFoot>
        }
      />
      <Sheet
        open={open === 'sheet'}
        onClose={close}
        title="Project settings"
        description={<span className="machine text-faint">~/code/ferry-booking</span>}
        tabs={
          <Tabs
            label="Settings"
            tabs={[
              { id: 'general', label: 'General' },
              { id: 'repos', label: 'Repositories', note: '1 hidden' },
            ]}
            value="general"
            onChange={close}
          />
        }
        foot={
          <>
            <span className="mr-auto text-sm text-waiting">Unsaved changes</span>
            <Button onClick={close}>Close</Button>
            <Button variant="primary">Save changes</Button>
          </>
        }
      >
        <Input defaultValue="ferry-booking" className="my-4" />
      </Sheet>
      <Popup open={open === 'menu'} onClose={close} anchor={menu} className="w-64">
        <MenuItem icon={<Play />} hotkey="⌘K" onClick={close}>
          Commands
        </MenuItem>
        <MenuLine />
        <MenuItem icon={<ProviderDot provider="claude" />} detail="standard" onClick={close}>
          Sonnet 5.5
        </MenuItem>
      </Popup>
    </Spec>
  )
}

/**
 * The tabs stay on Question, for their value is fixed and the handler does nothing. Each of the
 * three shows another case: one that asks, one without a mark and one with a count. The notices
 * likewise go from a tone with title and action, through a tone alone, to neither.
 */
function Blocks() {
  // The output is a string in braces because `\n` in plain JSX text would appear as a backslash
  // and an n instead of breaking the line.
  return (
    <Spec title="Blocks">
      <Tabs
        label="Task"
        tabs={[
          { id: 'question', label: 'Question', icon: <FileText />, ask: true },
          { id: 'output', label: 'Output', icon: <FileText /> },
          { id: 'changes', label: 'Changes', icon: <FileText />, count: 4 },
        ]}
        value="question"
        onChange={() => undefined}
      />
      <Notice tone="failed" title="Board crashed" action={<Button size="sm">Try again</Button>}>
        <span className="machine">Cannot read properties of undefined</span>
      </Notice>
      <Notice tone="waiting">The backup contains credentials. Store it somewhere safe.</Notice>
      <Notice>This folder is a workspace, not a repository.</Notice>
      <OutputBlock>{'FAIL src/offline/store.test.ts\n  keeps seven days'}</OutputBlock>
      <Row>
        <Loading text="Loading conversation…" />
        <Skeleton className="size-14" />
      </Row>
      <EmptyState icon={<FileText size={20} />} action={<Button size="sm">New plan</Button>}>
        No plans yet.
      </EmptyState>
    </Spec>
  )
}

/**
 * The diff is parsed anew at each render, and every file in it gets its own card. The path is the
 * React key, so the sample may name a file only once. `document` is imported under the name
 * `text`, which keeps the browser's global of that name visible in this module.
 */
function Reading() {
  return (
    <Spec title="Reading">
      {parseDiff(diff).map((file) => (
        <FileDiffCard key={file.path} file={file} whole />
      ))}
      <Markdown>{text}</Markdown>
    </Spec>
  )
}
