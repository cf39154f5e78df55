/*
 * Chooses how a captured change is put before an agent. A patch that is short enough stays in the
 * prompt; otherwise a note points to the project tools, and without those git writes a packet file
 * for providers that can read it natively. `deliverReview` decides and `nativeReviewPacket`
 * creates the file. Whoever receives a packet owns its directory and has to call `cleanup`.
 */
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { adapterCapabilities } from '../../shared/programs/index.ts'
import type { AgentProvider, AgentRole } from '../../shared/types.ts'
import { reviewGitToFile } from '../git/review.ts'
import { makePrivateTemp, removePrivateTemp, writePrivateFile } from '../base/privateTemp.ts'
import { ReviewDeliveryUnsupportedError } from './errors.ts'
import { patchArgs, span } from './reviewContext.ts'
import type { InlinePatch, ReviewContext, ReviewRangeName } from './types.ts'

/** A private file with everything a reviewer must read. */
interface ReviewPacket {
  readonly dir: string
  readonly file: string
  /**
   * Removes the whole directory, not just the file, and may be called again afterwards.
   */
  readonly cleanup: () => void
}

interface ReviewDeliveryRequest {
  readonly role: AgentRole
  readonly provider: AgentProvider
  /** The project tools are attached. */
  readonly useTools: boolean
  /** The reviewer goes on in a session that knows the earlier review. */
  readonly compatible: boolean
  readonly requestedRange: ReviewRangeName | undefined
  /** The patch of the cumulative range. */
  readonly inline: InlinePatch
  /**
   * Read only when the fix range alone is delivered.
   */
  readonly fixInline: InlinePatch | undefined
}

interface ReviewDelivery {
  /** Takes the place of the diff in the prompt. Absent: the prompt carries the patch itself. */
  readonly note?: string
  /** A reference file for the agent, to be removed after the attempt. */
  readonly packet?: ReviewPacket
}

/** Decides how the whole change reaches a reviewer. Fails before the launch when it can't. */
export async function deliverReview(context: ReviewContext, request: ReviewDeliveryRequest): Promise<ReviewDelivery> {
  const { role, provider, useTools, compatible, requestedRange, inline, fixInline } = request
  // The fix alone will do for a reviewer that remembers the earlier round. A new session, another
  // role or a context without a fix range gets the cumulative range.
  const onlyFix = role === 'reviewer' && compatible && requestedRange === 'fix' && context.fix !== undefined
  const range: ReviewRangeName = onlyFix ? 'fix' : 'cumulative'
  // If no fix patch was passed in, the size of the cumulative one decides, while `range` stays
  // 'fix'.
  const patch = (onlyFix && fixInline) || inline

  if (patch.inline) {
    // An empty result leaves the patch to the prompt. A short fix needs more only if the
    // cumulative patch is too long and no tools can fetch it.
    if (!onlyFix || useTools || inline.inline) return {}
    // The provider must be able to read files natively here, even though the fix itself fits the
    // prompt.
    const packet = await requireNativePacket(context, 'cumulative', provider)
    const pointer = `The cumulative patch exceeds the inline threshold. The full cumulative review packet is at ${packet.file}; read it with your native file tools if needed.`
    return { note: `${patch.patch}\n\n${pointer}`, packet }
  }
  if (useTools) return { note: toolsNote(context, range) }
  const packet = await requireNativePacket(context, range, provider)
  return {
    note: `Read the complete private review packet at ${packet.file} with your native file tools, paging through to the end. It holds the captured immutable ranges, the full manifest, all textual patches and the non-textual metadata. If it is unreadable or incomplete, fail visibly; never approve.`,
    packet,
  }
}

function toolsNote(context: ReviewContext, range: ReviewRangeName): string {
  const files = (range === 'fix' ? context.fixFiles : undefined) ?? context.files
  const selected = (range === 'fix' ? context.fix : undefined) ?? context.cumulative
  return [
    `Captured review ${context.id}: ${files.length} files in ${range} range (${span(selected)}; cumulative ${span(context.cumulative)} always available).`,
    `Call \`review_changes\` with kind "manifest" and range "${range}", and page until complete.`,
    'Then fetch every semantic change with kind "patch" by the captured `fileId` values, each until complete.',
    'Generated files, lock files and binary, mode and rename entries remain discoverable and accessible.',
    'Any retrieval failure must fail the review visibly; never approve after one.',
  ].join(' ')
}

async function requireNativePacket(
  context: ReviewContext,
  range: ReviewRangeName,
  provider: AgentProvider,
): Promise<ReviewPacket> {
  // Checked before anything is written, so a refusal leaves no directory behind.
  if (!adapterCapabilities(provider).nativeReview) throw new ReviewDeliveryUnsupportedError(provider)
  return nativeReviewPacket(context, range)
}

/** Writes the packet. Git writes the patches into it: they may be larger than memory should hold. */
export async function nativeReviewPacket(
  context: ReviewContext,
  range: ReviewRangeName = 'cumulative',
): Promise<ReviewPacket> {
  const dir = makePrivateTemp('review')
  const file = join(dir, 'review-packet.txt')
  const cleanup = (): void => removePrivateTemp(dir)
  try {
    // The header has to be written first: git's output is added after it in the same file.
    writePrivateFile(file, packetHeader(context, range))
    await reviewGitToFile(context.cwd, patchArgs(context, range), file)
    // A fix packet carries both patches, the fix first, so the reviewer can still look up the
    // whole change.
    if (range === 'fix') {
      appendFileSync(file, '\n## Complete Cumulative Patch\n')
      await reviewGitToFile(context.cwd, patchArgs(context), file)
    }
  } catch (error) {
    // On failure the caller never gets the packet and couldn't remove it, so the directory goes
    // here and the error travels on.
    cleanup()
    throw error
  }
  return { dir, file, cleanup }
}

function packetHeader(context: ReviewContext, range: ReviewRangeName): string {
  const { id, cumulative, previousReviewedHead, fix, fixFiles, outstandingFindings, files } = context
  // Naming the fields keeps the local paths `cwd` and `repo` out of the packet. JSON.stringify
  // drops undefined values, so a first review shows no fix keys.
  const manifest = { id, cumulative, previousReviewedHead, fix, fixFiles, outstandingFindings, files }
  // The empty string at the end closes the heading with a newline, so that git's patch starts on a
  // line of its own.
  return [
    '# Complete Captured Review Packet',
    `# Context ID: ${id}`,
    `# Cumulative range: ${span(cumulative)}`,
    ...(fix ? [`# Fix range: ${span(fix)}`] : []),
    '',
    '## Captured Manifest & Metadata',
    JSON.stringify(manifest, null, 2),
    '',
    `## Complete Textual Patch (${range})`,
    '',
  ].join('\n')
}
