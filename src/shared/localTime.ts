/** "10:43", as the user's country writes it. */
export const timeOfDay = localTime({ hour: '2-digit', minute: '2-digit' })

/** "28 Nov 2025, 10:43", as the user's country writes it. */
export const dateAndTime = localTime({ dateStyle: 'medium', timeStyle: 'short' })

/** The browser takes its time to load what it knows of countries: not before the window's first picture. */
function localTime(options: Intl.DateTimeFormatOptions): (time: number) => string {
  let format: Intl.DateTimeFormat | undefined
  return (time) => (format ??= new Intl.DateTimeFormat(undefined, options)).format(time)
}
