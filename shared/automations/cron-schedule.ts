import { validateCronExpression } from '../automation-cron.ts'

const MACROS: Readonly<Record<string, string>> = {
  '@yearly': '0 0 1 1 *',
  '@monthly': '0 0 1 * *',
  '@weekly': '0 0 * * 0',
  '@daily': '0 0 * * *',
  '@hourly': '0 * * * *',
}
const MONTHS = ['', 'JAN', 'FEB', 'MAR', 'APR', 'MAY', 'JUN', 'JUL', 'AUG', 'SEP', 'OCT', 'NOV', 'DEC']
const DAYS = ['SUN', 'MON', 'TUE', 'WED', 'THU', 'FRI', 'SAT']
const LAST_YEAR = 2100
const MINUTE = 60_000
const HOUR = 60 * MINUTE

/** Null stands for every value. */
type Values = ReadonlySet<number> | null
interface Schedule {
  seconds: Values
  minutes: Values
  hours: Values
  days: Values
  months: Values
  weekdays: Values
  years: Values
}

function parseField(text: string, min: number, max: number, words: readonly string[] = []): Values {
  if (text === '*' || text === '?') return null
  const valueOf = (word: string) => (/^\d+$/.test(word) ? Number(word) : words.indexOf(word.toUpperCase()))
  const values = text.split(',').flatMap(item => {
    const [base = '', step] = item.split('/')
    const [from = '', to] = base.split('-')
    const isOpen = base === '*' || base === '?'
    const first = isOpen ? min : valueOf(from)
    const last = isOpen || (step && !to) ? max : valueOf(to ?? from)
    const list: number[] = []
    for (let value = first; value <= last; value += Number(step ?? 1)) list.push(value)
    return list
  })
  return new Set(values)
}
function parseSchedule(expression: string): Schedule | null {
  if (validateCronExpression(expression)) return null
  const text = MACROS[expression.trim()] ?? expression.trim()
  const parts = text.split(/\s+/)
  const [seconds = '*', minutes = '*', hours = '*', days = '*', months = '*', weekdays = '*', years = '*'] =
    parts.length === 5 ? ['0', ...parts] : parts
  const week = parseField(weekdays, 0, 6, DAYS)
  return {
    seconds: parseField(seconds, 0, 59),
    minutes: parseField(minutes, 0, 59),
    hours: parseField(hours, 0, 23),
    days: parseField(days, 1, 31),
    months: parseField(months, 1, 12, MONTHS),
    // Sunday is 0 and 7.
    weekdays: week && new Set([...week].map(day => day % 7)),
    years: parseField(years, 1970, LAST_YEAR),
  }
}

const allows = (values: Values, value: number) => !values || values.has(value)
/** With both kinds of days given, either is enough. */
function isDay({ days, weekdays }: Schedule, date: Date): boolean {
  const [inMonth, inWeek] = [allows(days, date.getDate()), allows(weekdays, date.getDay())]
  return days && weekdays ? inMonth || inWeek : inMonth && inWeek
}
/** A clock that is set back goes through an hour twice; what is due at a certain hour is due in the first. */
const isRepeated = (date: Date) => new Date(date.getTime() - HOUR).getHours() === date.getHours()
/** One that is set forward leaves an hour out; what was due in it is due right after. */
function followsGapWith(hours: ReadonlySet<number>, date: Date): boolean {
  const expected = (new Date(date.getTime() - 1000).getHours() + 1) % 24
  return (
    date.getTime() % MINUTE === 0 && !date.getMinutes() && expected !== date.getHours() && hours.has(expected)
  )
}
/** When it is due next in local time; null when it never will be. */
export function nextCronRun(expression: string, after: Date): Date | null {
  const schedule = parseSchedule(expression)
  if (!schedule) return null
  let date = new Date(Math.floor(after.getTime() / 1000) * 1000 + 1000)
  while (date.getFullYear() <= LAST_YEAR) {
    const [year, month, day] = [date.getFullYear(), date.getMonth(), date.getDate()]
    const inMinute = date.getSeconds() * 1000
    if (!allows(schedule.years, year)) date = new Date(year + 1, 0, 1)
    else if (!allows(schedule.months, month + 1)) date = new Date(year, month + 1, 1)
    else if (!isDay(schedule, date)) date = new Date(year, month, day + 1)
    else if (schedule.hours && followsGapWith(schedule.hours, date)) return date
    else if (schedule.hours && (!schedule.hours.has(date.getHours()) || isRepeated(date)))
      date = new Date(date.getTime() - inMinute + (60 - date.getMinutes()) * MINUTE)
    else if (!allows(schedule.minutes, date.getMinutes())) date = new Date(date.getTime() - inMinute + MINUTE)
    else if (!allows(schedule.seconds, date.getSeconds())) date = new Date(date.getTime() + 1000)
    else return date
  }
  return null
}

const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']
/** A schedule in words, where it is one of the usual ones. */
export function describeCron(expression: string): string | null {
  const schedule = parseSchedule(expression)
  if (!schedule || schedule.years || schedule.months) return null
  const { days, hours, minutes, seconds, weekdays } = schedule
  if (seconds?.size !== 1 || !seconds.has(0) || (days && weekdays)) return null
  const [every] = /(?<=^(?:0 )?\*\/)\d+(?= \*)/.exec(expression.trim()) ?? []
  if (every && !hours && !days && !weekdays) return `Every ${every} minutes`
  if (minutes?.size !== 1) return null
  const [minute] = minutes
  const two = (value: number) => String(value).padStart(2, '0')
  if (!hours) return days || weekdays ? null : minute ? `Every hour at ${minute} minutes past` : 'Every hour'
  const times = [...hours].map(hour => `${hour}:${two(minute!)}`).join(', ')
  const when = weekdays
    ? `on ${[...weekdays].map(day => WEEKDAYS[day]).join(', ')}`
    : days
      ? `on day ${[...days].join(', ')} of the month`
      : 'every day'
  return `At ${times} ${when}`
}
