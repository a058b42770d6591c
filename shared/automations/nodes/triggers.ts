/*
 * Describes what can start an automation: a person, a schedule, a script, an AI thread, the launch
 * of the app or a pull request. Some triggers have fields that narrow down when they start, the
 * others have an empty `fields`, which `NodeRecord` requires. Those that start on an event with
 * data name it in `seeds`, and the later steps of the run can read it as a variable.
 */
import { defineNodes } from './define-nodes.ts'
import { bare, is, options, script, select } from './field.ts'
import { anyText, oneOf, trimmedOrNull } from './rules.ts'

/**
 * Has no full stop at the end, because one description continues the sentence after it.
 */
const COARSE = 'Poll-driven, so timing is coarse (minutes, not seconds)'
/**
 * Serves as the options and as the accepted values of the script trigger. The first entry would be
 * the default of `select`, so the trigger passes its own rule, which makes `succeeded` of a
 * missing or unknown status instead of `idle`.
 */
const STATUSES = ['idle', 'running', 'succeeded', 'failed', 'stopped']

/**
 * A new cron trigger starts with `0 9 * * *`, daily at nine, but a stored one without an
 * expression gets an empty text and so the `missing` error. `pending` matters only for
 * `needsInput`. It keeps its value while hidden, and a missing one becomes `any`, the first
 * option, so the order of these options matters. The keys in `seeds` are the variable names that
 * steps use: the five pull request triggers share `pullRequest`, so the same steps can follow any
 * of them, and renaming it would break templates in existing graphs.
 */
export const triggerNodes = defineNodes({
  manualTrigger: {
    label: 'Manual trigger',
    icon: 'mouse-pointer-click',
    description: 'Start this automation manually from the flow or the command palette.',
    fields: { icon: { kind: 'icon', label: 'Icon', rule: trimmedOrNull } },
  },
  cronTrigger: {
    label: 'Cron trigger',
    icon: 'calendar-clock',
    description: 'Start this automation on a local schedule.',
    fields: {
      cron: {
        kind: 'cron',
        label: 'Cron',
        rule: anyText(),
        fresh: '0 9 * * *',
        placeholder: '0 9 * * MON-FRI',
        missing: 'Cron trigger is missing a cron expression.',
      },
    },
  },
  scriptStatusTrigger: {
    label: 'Script status trigger',
    icon: 'activity',
    description: 'Start when a scanned script reaches a chosen status.',
    fields: {
      scriptId: script('Script', { missing: 'Script-status trigger has no script selected.' }),
      status: select('Status', bare(...STATUSES), { rule: oneOf(STATUSES, 'succeeded') }),
    },
  },
  aiThreadTrigger: {
    label: 'AI thread event',
    icon: 'bot',
    description:
      'Start when an AI thread of this project finishes a turn, fails, or waits for input. Seeds the thread for AI steps and notifications.',
    fields: {
      event: select(
        'Event',
        options({
          turnFinished: 'Turn finished',
          turnFailed: 'Turn failed or stopped',
          needsInput: 'Waiting for input',
        }),
        { few: true, help: 'Threads that an automation began don’t count.' },
      ),
      pending: select(
        'Waiting for',
        options({
          any: 'Any input',
          permission: 'Permission',
          question: 'Question',
          plan: 'Plan',
          agentCall: 'Agent call',
        }),
        { few: true, shown: is('event', 'needsInput') },
      ),
    },
    seeds: { thread: 'AI thread event' },
  },
  appStartTrigger: {
    label: 'App start trigger',
    icon: 'power',
    description: 'Start this automation once when the app launches.',
    fields: {},
  },
  pullRequestOpenedTrigger: {
    label: 'Pull request opened',
    icon: 'git-pull-request',
    description: `Start when someone opens a pull request on this project. ${COARSE}.`,
    fields: {},
    seeds: { pullRequest: 'pull request event' },
  },
  pullRequestReviewRequestedTrigger: {
    label: 'Pull request review requested',
    icon: 'git-pull-request-arrow',
    description: `Start when your review is requested on a pull request. ${COARSE}.`,
    fields: {},
    seeds: { pullRequest: 'pull request event' },
  },
  pullRequestChecksFailedTrigger: {
    label: 'Pull request checks failed',
    icon: 'git-pull-request-closed',
    description: `Start when checks go red on a pull request you opened. ${COARSE}.`,
    fields: {},
    seeds: { pullRequest: 'pull request event' },
  },
  pullRequestMergedTrigger: {
    label: 'Pull request merged',
    icon: 'git-merge',
    description: `Start when a pull request you opened is merged by somebody else. ${COARSE}.`,
    fields: {},
    seeds: { pullRequest: 'pull request event' },
  },
  pullRequestReviewSubmittedTrigger: {
    label: 'Pull request review submitted',
    icon: 'message-square-reply',
    description: `Start when somebody submits a review on a pull request you opened. ${COARSE}, and it only covers the pull requests the poller hydrates each tick.`,
    fields: {},
    seeds: { pullRequest: 'pull request event' },
  },
})
