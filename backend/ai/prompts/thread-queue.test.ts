/*
 * Checks when ThreadQueue holds an agent's message back because the thread that gets it may do
 * more than the one that wrote it. A queue is built on plain objects, steps change the rights of
 * either side or act on the prompt, and then the queue judges it anew. Turns that the queue begins
 * or cuts are noted in a list, and the reason for holding back is read from the prompt's
 * dispatchError.
 */
import { FROM_LESS_FREE } from '@shared/ai/held-prompts.ts'
import type { AiSessionView, QueuedPrompt } from '@shared/ai/session-records.ts'
import { expect, test } from 'vitest'
import { type Origin, toQueuedPrompt } from './change-queue.ts'
import { ThreadQueue } from './thread-queue.ts'
import type { ThreadRecord } from '../thread-record.ts'
import { LEAST_RIGHTS } from '../thread-rights.ts'

const writer = { author: { kind: 'thread', threadId: 'writer', agentId: 'a' } } as const satisfies Origin
const editing = { permissionMode: 'acceptEdits' }

/** Opens the queue of a thread that works and asks the person, with a message from the agent of another such thread. */
function openQueue(kind: QueuedPrompt['kind'] = 'queue') {
  const message: QueuedPrompt = { ...toQueuedPrompt({ prompt: 'edit it' }, () => []), kind, ...writer }
  const view = { ...LEAST_RIGHTS, queuedPrompts: [], promptHistory: [] } as unknown as AiSessionView
  // The copy lets a step change one side's rights alone. The queue looks the writer up through
  // this object when it judges, so a step can also set null for a thread deleted meanwhile.
  const known: { writer: AiSessionView | null } = { writer: { ...view } }
  const record = { view, details: {}, change: (work: (now: AiSessionView) => void) => work(view) }
  const done: string[] = []
  // As isWorking is true, resending doesn't begin a turn within change, while mayBegin still lets
  // continue send the prompt.
  const queue = new ThreadQueue(
    record as unknown as ThreadRecord,
    { storeFiles: () => [], findRights: () => known.writer },
    {
      work: { isWorking: true, mayBegin: () => true },
      begin: ({ text }) => void done.push(text),
      steer: () => void done.push('steered'),
      continueGoal: () => {},
      findSpentBudget: () => null,
    },
  )
  queue.add(message)
  return { done, id: message.id, known, queue, view }
}
type Open = ReturnType<typeof openQueue>
const allow = ({ view }: Open) => void Object.assign(view, editing)
const send = ({ id, queue }: Open) => queue.change({ kind: 'resend', id })
const change = ({ id, queue }: Open, by?: Origin) => queue.change({ kind: 'edit', id, text: 'edit it' }, by)

// Steps run in the order listed, before the queue continues. For a deleted author, findRights
// returns null, so LEAST_RIGHTS are compared with those of a thread that accepts edits.
test.each<[string, 'sent' | 'held', ((open: Open) => void)[]]>([
  ['while neither may do more', 'sent', []],
  ['to a thread that may do more by now', 'held', [allow]],
  ['to a thread that may do more from its next turn on', 'held', [o => (o.view.pendingSettings = editing)]],
  ['whose author may do as much by now', 'sent', [allow, o => Object.assign(o.known.writer!, editing)]],
  ['whose author was deleted', 'held', [allow, o => (o.known.writer = null)]],
  ['that the person has sent', 'sent', [send, allow]],
  ['that the person has changed', 'sent', [o => change(o), allow]],
  ['that its author has changed after the person', 'held', [send, o => change(o, writer), allow]],
])("an agent's message %s is %s", (_, end, before) => {
  const open = openQueue()
  for (const step of before) step(open)
  open.queue.continue()
  const reasons = open.view.queuedPrompts.map(({ dispatchError }) => dispatchError)
  expect([open.done, reasons]).toEqual([
    end === 'sent' ? ['edit it'] : [],
    // Beginning a turn removes its prompt, which this thread doesn't do.
    [end === 'sent' ? undefined : FROM_LESS_FREE],
  ])
})

test("a turn isn't cut for an agent's steering message that only the person can send", () => {
  const open = openQueue('steer')
  open.queue.steerAfterStep()
  expect(open.done).toEqual(['steered'])
  allow(open)
  // Now judge sets a dispatchError, after which nextSteer no longer finds the prompt, so no second
  // 'steered' is added.
  open.queue.steerAfterStep()
  expect(open.done).toEqual(['steered'])
})
