/*
 * Tests what decides how an agent is started and what it is given: the policy of each profile, the
 * tools a run really gets, and the images a session still needs. The policies are rows of a table.
 * The tools go through prepare, which puts fakes in place of the callbacks of
 * prepareEffectiveContext and counts the cleanups. The images are real files, because the result
 * depends on their bytes, on links and on whether they exist.
 */
import { symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import type { AgentProvider, TaskAttachment } from '../../shared/types.ts'
import type { LaunchProfile } from '../agents/contract.ts'
import type { McpRunResolution } from '../mcp/inject.ts'
import { imageFingerprints, newImages, prepareEffectiveContext, resolveLaunchPolicy } from './launchPolicy.ts'

// Each row holds provider, profile, request and expected policy. A field missing from the
// expectation must be missing from the policy too: gemini as agent gets no skipProjectDocs despite
// useTools, because its capabilities lack project tools.
test.each<[AgentProvider, LaunchProfile, object, object]>([
  [
    'claude',
    'title',
    { useTools: true, webSearch: true },
    { readOnly: true, webSearch: false, skipProjectDocs: true, codexApps: false, effort: 'low' },
  ],
  ['codex', 'chat', { codexApps: true }, { readOnly: true, webSearch: true, codexApps: true, effort: 'medium' }],
  [
    'gemini',
    'agent',
    { useTools: true, webSearch: true },
    { readOnly: false, webSearch: false, codexApps: false, effort: 'high' },
  ],
  [
    'claude',
    'agent',
    { useTools: true },
    { readOnly: false, webSearch: true, skipProjectDocs: true, codexApps: false, effort: 'high' },
  ],
  [
    'codex',
    'read-only',
    { useTools: true, effort: 'low' },
    { readOnly: true, webSearch: true, skipProjectDocs: true, effort: 'low' },
  ],
  ['codex', 'image', { codexApps: false }, { readOnly: false, codexApps: false, imageGeneration: true }],
  [
    'openrouter',
    'worker',
    { codexApps: true, tier: 'hard' },
    { readOnly: false, webSearch: true, codexApps: false, effort: 'high' },
  ],
  ['claude', 'worker', { webSearch: false, tier: 'trivial' }, { readOnly: false, webSearch: false, effort: 'low' }],
  ['claude', 'worker', { tier: 'light' }, { readOnly: false, webSearch: true, effort: 'medium' }],
])('%s as "%s" with %j', (provider, profile, request, expected) => {
  const { capabilities: _capabilities, ...policy } = resolveLaunchPolicy(provider, profile, request)
  expect(policy).toEqual({ profile, ...expected })
})

/**
 * prepareEffectiveContext recognises the attached project tools by this name alone.
 */
const server = { name: 'kivo_project', transport: 'stdio', headers: {} } as const
const resolved: McpRunResolution = { servers: [server], skipped: [], agentAllowed: [] }

/**
 * An Error as resolution makes resolveMcp fail, and failure does the same to buildSnapshot.
 */
async function prepare(provider: AgentProvider, resolution: McpRunResolution | Error = resolved, failure?: Error) {
  const cleanup = vi.fn()
  const offered: unknown[] = []
  const context = prepareEffectiveContext({
    provider,
    wantProjectTools: true,
    findScript: () => '/script.js',
    buildSnapshot: async () => {
      if (failure) throw failure
      return { snapshot: 'snapshot', file: '/context.json', cleanup }
    },
    resolveMcp: async (tools) => {
      offered.push(tools)
      if (resolution instanceof Error) throw resolution
      // The project server comes back only when its tools were offered, as useTools is derived
      // from its presence.
      return tools ? resolution : { ...resolution, servers: [] }
    },
  })
  // A rejection becomes the value of context, so the cleanups can be counted in that case too.
  // They are read after the await, when the preparation has ended.
  return { context: await context.catch((error: unknown) => error), offered, removed: cleanup.mock.calls.length }
}

test('project tools are used only when the run really gets them, and their snapshot never stays behind', async () => {
  // While the tools are attached, removing the snapshot is left to the caller, hence no cleanup
  // yet.
  const attached = await prepare('claude')
  expect(attached).toMatchObject({
    context: { useTools: true, contextMode: 'project-tools', snapshot: 'snapshot', snapshotFailed: false },
    offered: [{ file: '/context.json', script: '/script.js' }],
    removed: 0,
  })
  const inline = { useTools: false, contextMode: 'inline' }
  // gemini can't have project tools, so no snapshot is built and there is none to remove.
  expect(await prepare('gemini')).toMatchObject({ context: inline, offered: [undefined], removed: 0 })
  // Here the snapshot was built and offered, but no project server came back. It has to go at
  // once, since the cleanup that the caller gets does nothing.
  expect(await prepare('claude', { ...resolved, servers: [] })).toMatchObject({ context: inline, removed: 1 })
  expect(await prepare('codex', resolved, new Error('No space'))).toMatchObject({
    context: { ...inline, snapshotFailed: true, snapshotError: 'No space' },
    offered: [undefined],
  })
  const broken = new Error('Registry unreadable')
  // The caller still gets the error itself, but only after the snapshot has been removed.
  expect(await prepare('claude', broken)).toMatchObject({ context: broken, removed: 1 })
})

test('an agent session gets an image again only when its bytes have changed', async () => {
  const folder = makeFolder({ 'shot.png': 'one', 'loose.png': 'two' })
  const [shot, loose, link] = ['shot.png', 'loose.png', 'link.png'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ]
  symlinkSync(shot, link)
  const attachments = [{ id: 'abc', path: shot }] as TaskAttachment[]
  // The link and shot.png lead to the same file, so they share the id 'abc' and only the link,
  // which comes first, is kept. gone.png doesn't exist and drops out. Four paths leave two images.
  const paths = [link, shot, loose, join(folder, 'gone.png')]

  const before = await imageFingerprints(paths, attachments)
  // The attachment keeps its own id, even when reached through the link. loose.png belongs to no
  // attachment and gets the digest of its canonical path.
  expect(before).toEqual([
    { id: 'abc', fingerprint: expect.stringMatching(/^[0-9a-f]{64}$/) },
    { id: expect.stringMatching(/^[0-9a-f]{64}$/), fingerprint: expect.any(String) },
  ])
  expect(newImages(paths, before, [], attachments)).toEqual([link, loose])
  expect(newImages(paths, before, before, attachments)).toEqual([])
  writeFileSync(shot, 'changed')
  // The new bytes give 'abc' a fingerprint that was never confirmed, so the image is sent again
  // under the link's path. loose.png still matches and stays out.
  expect(newImages(paths, await imageFingerprints(paths, attachments), before, attachments)).toEqual([link])
})
