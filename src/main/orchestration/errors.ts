/** The user stopped the task. Whoever notices throws it; the pipeline's last step reads it as "stopped". */
export class CancelledError extends Error {
  override readonly name = 'CancelledError'
}
