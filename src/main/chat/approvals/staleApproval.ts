/** What the user has approved is no longer what would happen. */
export class StaleApproval extends Error {
  override readonly name = 'StaleApproval'
}
