/*
 * Builds the prompt of an agent that saves bitmaps: fixed instructions first, then the place to
 * work in, the task's title and the wanted images as JSON, joined into one newline-separated
 * string.
 */
import type { ImageRequest, RepoContext } from '../types.ts'
import { type PromptTask, repoBlock } from './blocks.ts'

/** Asks for bitmaps that a worker will need. */
export function imageGeneratorPrompt(
  task: Pick<PromptTask, 'title'>,
  requests: readonly ImageRequest[],
  repoCtx: RepoContext | undefined,
): string {
  // Requests are cut down to path and prompt, so other fields they may carry stay out.
  // JSON.stringify escapes line breaks, which keeps a multi-line prompt inside one quoted value.
  return [
    'You are the image generator agent. Generate every requested bitmap with your image generation tool and save it exactly at the given path, relative to the current working directory. Create parent directories as needed. Edit no other file; do not commit, switch branches or push.',
    'When the tool saves images in its own output directory, copy the generated file to the requested path. Make sure that the actual image format matches the requested extension; convert when necessary.',
    'Without an image generation tool (Claude Code has no native bitmap generation), say so. Do not fake bitmaps, draw them with code or substitute SVG files; install no tools and use no external paid APIs.',
    repoBlock(repoCtx),
    `Task: ${task.title}`,
    '',
    '<image_requests>',
    JSON.stringify(
      requests.map(({ path, prompt }) => ({ path, prompt })),
      null,
      2,
    ),
    '</image_requests>',
    '',
    'Reply with the list of saved paths, and report any image that you failed to generate.',
  ].join('\n')
}
