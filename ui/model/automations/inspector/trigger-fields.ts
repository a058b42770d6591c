/*
 * Describes the inspector inputs for the trigger nodes, which decide when an automation starts,
 * and offers ready-made cron expressions. Fixed choices are lists of value and label pairs, and a
 * follow-up question is shown only when the chosen event makes it relevant.
 */
import { bare, type FieldOption, type InspectorFields, is, options, script, text } from './field.ts'

/**
 * Used as the hint of both ends of a status change.
 */
const status = 'Optional: status id or label, any by default'

/**
 * `pending` appears only for the `needsInput` event, and its value is kept while hidden. `sizes`
 * has no options of its own, which for this kind means the task sizes are offered. `bare` makes
 * each script status serve as both label and value.
 */
export const triggerFields: InspectorFields = {
  manualTrigger: [{ key: 'icon', label: 'Icon', kind: 'icon' }],
  cronTrigger: [{ key: 'cron', label: 'Cron', kind: 'cron', placeholder: '0 9 * * MON-FRI' }],
  scriptStatusTrigger: [
    script(),
    {
      key: 'status',
      label: 'Status',
      kind: 'select',
      options: bare('idle', 'running', 'succeeded', 'failed', 'stopped'),
    },
  ],
  aiThreadTrigger: [
    {
      key: 'event',
      label: 'Event',
      kind: 'select',
      few: true,
      options: options({
        turnFinished: 'Turn finished',
        turnFailed: 'Turn failed or stopped',
        needsInput: 'Waiting for input',
      }),
    },
    {
      key: 'pending',
      label: 'Waiting for',
      kind: 'select',
      few: true,
      shown: is('event', 'needsInput'),
      options: options({
        any: 'Any input',
        permission: 'Permission',
        question: 'Question',
        plan: 'Plan',
        agentCall: 'Agent call',
      }),
    },
  ],
  taskWorkflowTrigger: [
    {
      key: 'steps',
      label: 'Steps',
      kind: 'several',
      options: options({ planning: 'Planning', implementation: 'Implementation', review: 'Review' }),
    },
    { key: 'sizes', label: 'Sizes', kind: 'several' },
  ],
  taskStatusTrigger: [text('from', 'From', { hint: status }), text('to', 'To', { hint: status })],
}

export const CRON_PRESETS: readonly FieldOption[] = [
  { label: 'Every 5 minutes', value: '*/5 * * * *' },
  { label: 'Hourly', value: '@hourly' },
  { label: 'Daily at 9:00', value: '0 9 * * *' },
  { label: 'Weekdays at 9:00', value: '0 9 * * MON-FRI' },
  { label: 'Weekly on Monday', value: '0 9 * * MON' },
  { label: 'Monthly on the 1st', value: '0 9 1 * *' },
]
