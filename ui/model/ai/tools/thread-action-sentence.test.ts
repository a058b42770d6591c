/*
 * Runs a table of tool calls through `threadActionSentence` and compares the one-line text and the
 * text of the detail. The rows cover the four phases, the fallbacks for labels and the limit
 * between an inline answer and a detail. They share one set of labels, so a row differs only in
 * its tool, arguments, phase and output.
 */
import { expect, test } from 'vitest'
import { type ActionLabels, type ActionPhase, threadActionSentence } from './thread-action-sentence.ts'

/**
 * The maps know only one option and one queued message, so other ids show the fallback.
 */
const labels: ActionLabels = {
  options: new Map([['o1', 'Allow once']]),
  queue: new Map([['q', 'Later']]),
  // Null makes the code write the raw value, which is why the mode reads "plan".
  setting: (name, value) => (name === 'speed' && value === 'standard' ? 'Standard' : null),
}

test.each<[tool: string, args: object, phase: ActionPhase, text: string, detail?: string, output?: object]>([
  ['update_thread', { title: ' A ', archived: true }, 'running', 'Renaming to “A”, archiving'],
  ['update_thread', { title: 'A', archived: true }, 'failed', "Couldn't rename to “A”, archive"],
  ['update_thread_settings', { mode: 'plan', speed: null }, 'done', 'Set mode plan, speed Standard'],
  ['update_thread_settings', {}, 'done', 'Updated settings'],
  ['respond_thread_permission', { optionId: 'o1' }, 'done', 'Answered permission · Allow once'],
  [
    'respond_thread_permission',
    { optionId: 'allow_allEdits' },
    'intent',
    'Answer permission · allow all edits',
  ],
  ['respond_thread_plan', { decision: 'reject', feedback: 'No' }, 'done', 'Rejected plan', 'No'],
  ['answer_thread_question', { answer: 'x'.repeat(60) }, 'done', `Answered question · ${'x'.repeat(60)}`],
  ['answer_thread_question', { answer: { a: 1, b: [2, 3] } }, 'done', 'Answered question', 'a: 1\nb: 2, 3'],
  ['edit_thread_queue', { action: 'remove', itemId: 'q' }, 'done', 'Removed queued message', 'Later'],
  ['stop_thread', { pauseGoal: false }, 'running', 'Stopping turn · goal kept active'],
  ['stop_thread', {}, 'done', 'Nothing to stop', undefined, { stopped: false }],
])('describes %s with %o as %s', (tool, args, phase, text, detail, output) => {
  // A row without a detail expects undefined, which is also what the optional chain below gives
  // for a null detail.
  const sentence = threadActionSentence(tool, args as Record<string, unknown>, output, phase, labels)
  expect(sentence?.text).toBe(text)
  expect(sentence?.detail?.text).toBe(detail)
})
