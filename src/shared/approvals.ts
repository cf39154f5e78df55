/** The result of an action in whose midst the application ended. Commands print whatever they like beside it. */
export const INTERRUPTED_BY_RESTART = 'Interrupted by app restart'
