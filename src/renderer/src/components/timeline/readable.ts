import { asRecord, type JsonRecord, listOf, textOf } from '../../../../shared/json.ts'
import { stripNeedsInputTags } from '../../../../shared/needsInput.ts'

/** What a worker writes for the pipeline, such as the tasks that it wants. */
export const FOR_THE_PIPELINE = /<(create_tasks|changed_files|resolved_conflicts|result_files)>([\s\S]*?)<\/\1>/g

/** Some agents answer in JSON, for the pipeline. A reader wants its sentences. */
export function readable(text: string): string {
  if (!text.startsWith('{')) return stripNeedsInputTags(text.replace(FOR_THE_PIPELINE, '')).trim()
  let reply: JsonRecord
  try {
    reply = asRecord(JSON.parse(text))
  } catch {
    return text
  }
  const summary = textOf(reply['summary'])?.trim() ?? ''
  const verdict = reply['verdict']
  if (verdict !== 'approve' && verdict !== 'changes') return summary || text
  const points = listOf(reply['comments'])
    .filter((comment): comment is string => typeof comment === 'string' && comment.trim() !== '')
    .map((comment) => `- ${comment.trim()}`)
  return [verdict === 'approve' ? '**Approved**' : '**Changes requested**', summary, points.join('\n')]
    .filter((part) => part !== '')
    .join('\n\n')
}
