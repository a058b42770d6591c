/**
 * Tests whether a minute of local time fits a cron expression. Macros are first replaced by their
 * five fields, then each field is compared with its part of the time, and the day fields are
 * combined last.
 */
const MACROS: Record<string, string> = {
  '@yearly': '0 0 1 1 *',
  '@monthly': '0 0 1 * *',
  '@weekly': '0 0 * * 0',
  '@daily': '0 0 * * *',
  '@hourly': '0 * * * *',
}
const MONTHS = ['JAN', 'FEB', 'MAR', 'APR', 'MAY', 'JUN', 'JUL', 'AUG', 'SEP', 'OCT', 'NOV', 'DEC']
const DAYS = ['SUN', 'MON', 'TUE', 'WED', 'THU', 'FRI', 'SAT']

function matchesField(field: string, value: number, min: number, words: readonly string[] = []): boolean {
  const read = (text: string) => {
    const word = words.indexOf(text.toUpperCase())
    return word < 0 ? Number(text) : word + min
  }
  return field.split(',').some(item => {
    const [base = '', step] = item.split('/')
    if (base === '*' || base === '?') return (value - min) % Number(step ?? 1) === 0
    const [from, to] = base.split('-').map(read) as [number, number | undefined]
    // A start with a step but no end runs on: "10/15" fits the minutes 10, 25, 40 and 55.
    const last = to ?? (step === undefined ? from : Infinity)
    return value >= from && value <= last && (value - from) % Number(step ?? 1) === 0
  })
}

/** Whether a valid cron expression names the minute of a time. Seconds, which some begin with, don't count. */
export function matchesCron(expression: string, time: Date): boolean {
  const fields = (MACROS[expression.trim()] ?? expression).trim().split(/\s+/)
  // With six or more fields, the first holds the seconds and is skipped.
  const [minute, hour, day, month, weekday] = fields.length > 5 ? fields.slice(1, 6) : fields
  const isDay = matchesField(day!, time.getDate(), 1)
  // Sunday is 0 in a date but may be written as 7, so it is tried as both. Otherwise "5-7" would
  // miss it.
  const isWeekday =
    matchesField(weekday!, time.getDay(), 0, DAYS) ||
    (time.getDay() === 0 && matchesField(weekday!, 7, 0, DAYS))
  const isFree = (field: string) => /^[*?]$/.test(field)
  // Of two that are both given either will do.
  const fitsDay = isFree(day!) || isFree(weekday!) ? isDay && isWeekday : isDay || isWeekday
  return (
    fitsDay &&
    matchesField(minute!, time.getMinutes(), 0) &&
    matchesField(hour!, time.getHours(), 0) &&
    matchesField(month!, time.getMonth() + 1, 1, MONTHS)
  )
}
