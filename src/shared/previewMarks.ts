// How the preview of an approval tells strangers' words from kIVO's own lines, which begin with neither.

/** Before each line of a command or a text, and before names that stand alone in their line. */
export const QUOTED = '│'

/** Before each entry of a list, such as the commits of a push. */
export const LISTED = '  '
