/**
 * Turns cron text into sorted lists of numbers, and simple schedules into words. An expression is
 * trimmed, a macro is replaced by its five fields, and each field is then split at commas, slashes
 * and hyphens and checked against its limits. The parser throws at the first error.
 * validateCronExpression turns that into a message, and describeCron calls it first so that bad
 * input gives null. UNITS has the order of the written fields, because parseCron pairs the two by
 * index.
 */
const UNITS = ['seconds', 'minutes', 'hours', 'days', 'months', 'weekdays', 'years'] as const
type CronUnit = (typeof UNITS)[number]
interface CronField {
  name: string
  min: number
  max: number
  /** Names of the values, starting with `min`. */
  words?: readonly string[]
  /** The field may be "?", which leaves the day to the other field for days. */
  optional?: boolean
}
/**
 * The position counts: parseValue adds the index to the field's `min`, so "MAR" is 1 + 2 = 3,
 * while "TUE" among the days is 0 + 2 = 2.
 */
const MONTHS = ['JAN', 'FEB', 'MAR', 'APR', 'MAY', 'JUN', 'JUL', 'AUG', 'SEP', 'OCT', 'NOV', 'DEC']
const DAYS = ['SUN', 'MON', 'TUE', 'WED', 'THU', 'FRI', 'SAT']
const FIELDS: Readonly<Record<CronUnit, CronField>> = {
  seconds: { name: 'seconds', min: 0, max: 59 },
  minutes: { name: 'minutes', min: 0, max: 59 },
  hours: { name: 'hours', min: 0, max: 23 },
  days: { name: 'day of month', min: 1, max: 31, optional: true },
  months: { name: 'month', min: 1, max: 12, words: MONTHS },
  weekdays: { name: 'day of week', min: 0, max: 7, words: DAYS, optional: true },
  years: { name: 'year', min: 1970, max: 2100 },
}
const MACROS: Readonly<Record<string, string>> = {
  '@yearly': '0 0 1 1 *',
  '@monthly': '0 0 1 * *',
  '@weekly': '0 0 * * 0',
  '@daily': '0 0 * * *',
  '@hourly': '0 * * * *',
}
const FIELD_COUNT = `Use 5, 6, or 7 cron fields, or one of ${Object.keys(MACROS).join(', ')}.`
const UNSUPPORTED = 'Unsupported cron syntax. Use numbers, names, ranges, lists, and steps only.'

/** The sorted values of each field; null for all values. */
export type CronSchedule = Readonly<Record<CronUnit, readonly number[] | null>>

function parseValue(text: string, { max, min, words }: CronField): number {
  const word = words?.indexOf(text.toUpperCase()) ?? -1
  if (word >= 0) return min + word
  // Number alone would also accept "", "1e1" and "0x5".
  const value = /^\d+$/.test(text) ? Number(text) : NaN
  // The condition is negated so that NaN, for which both comparisons are false, is rejected too.
  if (!(value >= min && value <= max)) throw new Error(UNSUPPORTED)
  return value
}
function parseItem(item: string, field: CronField): number[] {
  const [base = '', step = '1', ...more] = item.split('/')
  // With a step of 0, the loop below would never end.
  if (more.length || !/^\d+$/.test(step) || !Number(step)) throw new Error(UNSUPPORTED)
  const isOpen = base === '*' || (base === '?' && field.optional)
  const ends = isOpen ? [field.min, field.max] : base.split('-').map(text => parseValue(text, field))
  if (ends.length > 2) throw new Error(UNSUPPORTED)
  // "5/10" means every 10 from 5 to the end.
  const [from = 0, to = item.includes('/') ? field.max : from] = ends
  // Ranges don't wrap around: "FRI-SUN" is 5 to 0 and fails, while "5-7" gives Friday to Sunday.
  if (from > to) throw new Error(`${field.name} ranges must ascend.`)
  const values: number[] = []
  for (let value = from; value <= to; value += Number(step)) values.push(value)
  return values
}
function parseUnit(unit: CronUnit, text: string): readonly number[] | null {
  const field = FIELDS[unit]
  const listed = text.split(',').flatMap(item => parseItem(item, field))
  // Both 0 and 7 mean Sunday.
  const values = new Set(unit === 'weekdays' ? listed.map(day => day % 7) : listed)
  // The numbers 0 to 7 are eight values but only seven days, so the size can't be taken from the
  // limits.
  const all = unit === 'weekdays' ? 7 : field.max - field.min + 1
  return values.size === all ? null : [...values].toSorted((one, other) => one - other)
}
/** Parses a schedule. Throws an error that says what is wrong with it. */
export function parseCron(expression: string): CronSchedule {
  const text = expression.trim()
  if (!text) throw new Error('Cron is required.')
  // An unknown macro becomes an empty text, which splits into a single part and gets the error
  // about the field count.
  const parts = (text.startsWith('@') ? (MACROS[text] ?? '') : text).split(/\s+/)
  if (parts.length < 5 || parts.length > 7) throw new Error(FIELD_COUNT)
  // Five fields begin with the minutes, so the seconds are set to 0. With six, the years are
  // absent and count as "*" below.
  const written = parts.length === 5 ? ['0', ...parts] : parts
  return Object.fromEntries(
    UNITS.map((unit, index) => [unit, parseUnit(unit, written[index] ?? '*')]),
  ) as CronSchedule
}
/** Returns the schedule's error; null if it is valid. */
export function validateCronExpression(expression: string): string | null {
  try {
    parseCron(expression)
    return null
  } catch (error) {
    return (error as Error).message
  }
}

const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']
/** The step between evenly distributed values that start at 0; null for others. */
function evenStep(values: readonly number[], unit: number): number | null {
  const step = unit / values.length
  return values.length > 1 && values.every((value, index) => value === index * step) ? step : null
}
/** Describes common schedules in words; null for others. */
export function describeCron(expression: string): string | null {
  if (validateCronExpression(expression)) return null
  const { days, hours, minutes, months, seconds, weekdays, years } = parseCron(expression)
  // Only second 0 can be put into words. Null seconds mean every second and end here too.
  if (years || months || seconds?.length !== 1 || seconds[0] || (days && weekdays)) return null
  const isDaily = !days && !weekdays
  if (!minutes) return isDaily && !hours ? 'Every minute' : null
  const step = evenStep(minutes, 60)
  if (step) return isDaily && !hours ? `Every ${step} minutes` : null
  const [minute = 0, ...others] = minutes
  if (others.length) return null
  // From here on there is exactly one minute. Without certain hours it repeats hourly: "5 * * * *"
  // becomes "Every hour at 5 minutes past".
  if (!hours) return isDaily ? (minute ? `Every hour at ${minute} minutes past` : 'Every hour') : null
  const times = hours.map(hour => `${hour}:${String(minute).padStart(2, '0')}`).join(', ')
  const when = weekdays
    ? `on ${weekdays.map(day => WEEKDAYS[day]).join(', ')}`
    : days
      ? `on day ${days.join(', ')} of the month`
      : 'every day'
  return `At ${times} ${when}`
}
