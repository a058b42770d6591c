/**
 * Checks the syntax of a schedule without working out any run times. The text is trimmed, macros
 * are compared whole, and anything else is split at spaces into fields, then at commas into items.
 * Each item is tested against the bounds of the field at its position, and the first problem ends
 * the check.
 */
interface CronField {
  name: string
  min: number
  max: number
  /** Words for the values from `min` on. */
  words?: readonly string[]
  /** "?" leaves the day to the other day field. */
  optional?: boolean
}
const SECONDS: CronField = { name: 'seconds', min: 0, max: 59 }
const YEAR: CronField = { name: 'year', min: 1970, max: 2100 }
const MONTHS = ['JAN', 'FEB', 'MAR', 'APR', 'MAY', 'JUN', 'JUL', 'AUG', 'SEP', 'OCT', 'NOV', 'DEC']
/**
 * Order matters, as fields are matched by position. Day of week runs to 7, so 0 and 7 both pass,
 * but SUN is 0: "FRI-SUN" becomes 5 to 0 and is refused as descending.
 */
const USUAL: readonly CronField[] = [
  { name: 'minutes', min: 0, max: 59 },
  { name: 'hours', min: 0, max: 23 },
  { name: 'day of month', min: 1, max: 31, optional: true },
  { name: 'month', min: 1, max: 12, words: MONTHS },
  {
    name: 'day of week',
    min: 0,
    max: 7,
    words: ['SUN', 'MON', 'TUE', 'WED', 'THU', 'FRI', 'SAT'],
    optional: true,
  },
]
const MACROS = ['@yearly', '@monthly', '@weekly', '@daily', '@hourly']

const FIELD_COUNT = `Use 5, 6, or 7 cron fields, or one of ${MACROS.join(', ')}.`
const UNSUPPORTED = 'Unsupported cron syntax. Use numbers, names, ranges, lists, and steps only.'

function parseValue(text: string, { min, max, words }: CronField): number | null {
  const word = words?.indexOf(text.toUpperCase()) ?? -1
  if (word >= 0) return min + word
  // Number alone would turn an empty text into 0, so digits are required first. NaN fails both
  // comparisons and ends as null.
  const value = /^\d+$/.test(text) ? Number(text) : NaN
  return value >= min && value <= max ? value : null
}
function validateItem(item: string, field: CronField): string | null {
  const [base = '', step, ...more] = item.split('/')
  if (more.length || (step !== undefined && !(/^\d+$/.test(step) && Number(step) > 0))) return UNSUPPORTED
  if (base === '*' || (base === '?' && field.optional)) return null
  const values = base.split('-').map(text => parseValue(text, field))
  if (values.length > 2 || values.includes(null)) return UNSUPPORTED
  const [from, to = from] = values as number[]
  return from! > to! ? `${field.name} ranges must ascend.` : null
}

/** What is wrong with a schedule; null when it can be kept. */
export function validateCronExpression(expression: string): string | null {
  const text = expression.trim()
  if (!text) return 'Cron is required.'
  if (text.startsWith('@')) return MACROS.includes(text) ? null : FIELD_COUNT
  const parts = text.split(/\s+/)
  if (parts.length < 5 || parts.length > 7) return FIELD_COUNT
  // Six parts mean seconds without a year: the loop goes by the parts, so the last entry is not
  // reached.
  const fields = parts.length === 5 ? USUAL : [SECONDS, ...USUAL, YEAR]
  for (const [index, part] of parts.entries())
    for (const item of part.split(',')) {
      const problem = validateItem(item, fields[index]!)
      if (problem) return problem
    }
  return null
}
