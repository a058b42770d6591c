/*
 * Runs protocol updates through a real UpdateTranslator and reduces its events into a session, so
 * the tests check the transcript that results, not single events. Time is faked, because printed
 * output waits on a timer before it is sent.
 */
import type { SessionUpdate } from '@agentclientprotocol/sdk'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createAiSession } from '@shared/ai/create-session.ts'
import { reduceSessionEvent } from '@shared/ai/reduce-session-event.ts'
import { SecretFilter } from '../hide-secrets.ts'
import { UpdateTranslator } from './translate-updates.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function showTurn(...updates: object[]) {
  const session = createAiSession('agent', '/p', 'Thread', 't')
  reduceSessionEvent(session, { kind: 'user-prompt', text: 'go', attachments: [] })
  const tell = (event: Parameters<typeof reduceSessionEvent>[1]) => reduceSessionEvent(session, event)
  const translator = new UpdateTranslator(tell, new SecretFilter([]), 1_000_000)
  for (const update of updates) {
    translator.translate(update as SessionUpdate)
    // Longer than the 150 ms for which printed output is collected, so each piece is sent before
    // the next update. Without this, reset() would clear the timer and output of a command that
    // hasn't ended would be lost.
    vi.advanceTimersByTime(200)
  }
  // Must be read before reset(), which sets the count to 0.
  const running = translator.runningTools
  translator.reset()
  return { items: session.turns[1]!.items, running }
}
const news = (more: object) => ({ sessionUpdate: 'tool_call_update', toolCallId: '1', ...more })
const call = {
  ...news({ title: 'make', kind: 'execute', status: 'in_progress' }),
  sessionUpdate: 'tool_call',
}

test('output that a command sends as metadata is shown, with its exit code', () => {
  const printed = (data: string) => news({ _meta: { terminal_output_delta: { data, terminal_id: '1' } } })
  const end = news({ status: 'failed', _meta: { terminal_exit: { exit_code: 2, terminal_id: '1' } } })
  expect(showTurn(call, printed('one\n'), printed('two\n')).items).toMatchObject([
    { call: { output: 'one\ntwo\n', streaming: true } },
  ])
  // The last update has no output of its own, so the completion falls back to the pieces collected
  // so far.
  expect(showTurn(call, printed('one\n'), printed('two\n'), end).items).toMatchObject([
    { call: { output: 'one\ntwo\n', terminalExitCode: 2, success: false, name: 'make' } },
  ])
})

test('an exit code in the text counts, and code fences around the output are removed', () => {
  // The update names no kind. The words count as an exit code only because the translator
  // remembers "execute" from the call.
  const content = [{ type: 'content', content: { type: 'text', text: '```\nExit code 3\nno\n```' } }]
  expect(showTurn(call, news({ status: 'failed', content })).items).toMatchObject([
    { call: { output: 'Exit code 3\nno', terminalExitCode: 3 } },
  ])
})

test('an update after the end of a call still belongs to it', () => {
  // The ended call stays known until reset(), so the third update neither opens a second item nor
  // raises the count again.
  const { items, running } = showTurn(
    call,
    news({ status: 'failed' }),
    news({ rawInput: { command: 'make' } }),
  )
  expect([items.length, running]).toEqual([1, 0])
  expect(items).toMatchObject([{ call: { name: 'make', success: false, streaming: false } }])
})

test('two messages in a row are two paragraphs, but a message that a call interrupts is one', () => {
  const say = (text: string, messageId?: string) => ({
    sessionUpdate: 'agent_message_chunk',
    content: { type: 'text', text },
    messageId,
  })
  const textOf = ({ items }: ReturnType<typeof showTurn>) =>
    items.map(item => (item.kind === 'text' ? item.segment.text : '')).join('')
  // The first two pieces have no id, which counts as null. "a" differs from it, so a blank line
  // goes before "Ran".
  const two = showTurn(
    call,
    say('Care'),
    say('ful.'),
    news({ status: 'failed' }),
    say('Ran', 'a'),
    say(' it.', 'a'),
  )
  expect(textOf(two)).toBe('Careful.\n\nRan it.')
  // Only a call that is new makes the translator forget the last message. This one is known, so
  // "lo" continues "a" without a break.
  const cut = showTurn(call, say('Hel', 'a'), news({ status: 'completed' }), say('lo', 'a'))
  expect(textOf(cut)).toBe('Hello')
})

test('findings that a tool hands in are listed, whatever their words are called', () => {
  // The numeric verdict is dropped without losing its finding, while the last entry has neither
  // summary nor body and is left out.
  const findings = [
    { severity: 'major', file: 'a.ts', line: 3, body: 'Say who wrote it.' },
    { file: 'b.ts', summary: 'It loops.', failure_scenario: 'An empty list', verdict: 7 },
    { file: 'c.ts' },
  ]
  const found = [
    { severity: 'major', file: 'a.ts', line: 3, summary: 'Say who wrote it.' },
    { file: 'b.ts', summary: 'It loops.', failureScenario: 'An empty list' },
  ]
  for (const rawInput of [{ findings }, { tool: 'report', arguments: { findings } }])
    expect(showTurn(call, news({ rawInput })).items).toMatchObject([{ call: { findings: found } }])
})
