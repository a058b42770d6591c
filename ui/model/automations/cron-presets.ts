/*
 * Offers common schedules as pairs of a label and a cron expression.
 */
import type { FieldOption } from '@shared/automations/nodes/field.ts'

/**
 * The fields are minute, hour, day of month, month and weekday, so 0 9 1 * * means 9:00 on the
 * first.
 */
export const CRON_PRESETS: readonly FieldOption[] = [
  { label: 'Every 5 minutes', value: '*/5 * * * *' },
  { label: 'Hourly', value: '@hourly' },
  { label: 'Daily at 9:00', value: '0 9 * * *' },
  { label: 'Weekdays at 9:00', value: '0 9 * * MON-FRI' },
  { label: 'Weekly on Monday', value: '0 9 * * MON' },
  { label: 'Monthly on the 1st', value: '0 9 1 * *' },
]
