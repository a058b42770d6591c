/*
 * Feeds state notes and message updates of one sub-agent into SubagentSessions and checks the
 * events that come out. Each test starts with a child that is already running, because open()
 * notes that state first.
 */
import type { SessionUpdate } from '@agentclientprotocol/sdk'
import type { AiSessionEvent } from '@shared/ai/session-events.ts'
import { HIDDEN } from '@shared/secret-words.ts'
import { expect, test } from 'vitest'
import { SecretFilter } from '../hide-secrets.ts'
import { SubagentSessions } from './subagent-sessions.ts'

const KEY = 'sk-0123456789abcdef'
function open() {
  const events: AiSessionEvent[] = []
  const secrets = new SecretFilter([['API_KEY', KEY]])
  const sessions = new SubagentSessions(event => events.push(event), secrets, 1000)
  sessions.note({ sessionId: 'child', state: { state: 'running' } })
  return { events, sessions }
}

test.each([
  ['unknown', { state: 'unknown' }],
  ['a state of a later version', { state: 'dreaming' }],
  ['null', null],
])('a sub-agent whose state becomes %s is no longer at work', (_, state) => {
  const { events, sessions } = open()
  sessions.note({ sessionId: 'child', title: 'Look around' })
  expect(sessions.isRunning).toBe(true)
  // Anything but a known state has to count as idle, or the sub-agent would seem to be at work
  // forever.
  sessions.note({ sessionId: 'child', state })
  expect([sessions.isRunning, events.at(-1)]).toMatchObject([false, { state: { kind: 'idle' } }])
})

test('a message to a sub-agent is whole, in whichever order its parts come, and shows no part of a secret', () => {
  const { events, sessions } = open()
  const hear = (update: object) => sessions.hear('child', { messageId: 'm', ...update } as SessionUpdate)
  const write = (text: string) =>
    hear({ sessionUpdate: 'session_message_chunk', content: { type: 'text', text } })
  // This text comes before the update that names the sender, yet both must end up in one message.
  write('Look ')
  hear({ sessionUpdate: 'session_message', senderSessionId: 'parent' })
  // The key is split after nine characters, so neither piece matches it alone. The final s could
  // be the start of another key, but must still be shown once the sub-agent is idle.
  for (const piece of ['around with ', KEY.slice(0, 9), KEY.slice(9), ', s']) write(piece)
  sessions.note({ sessionId: 'child', state: { state: 'idle' } })
  const told = events.flatMap(event =>
    event.kind === 'subagent-update' && event.event.kind === 'session-message' ? event.event : [],
  )
  expect(told.at(-1)).toMatchObject({ text: `Look around with ${HIDDEN}, s`, peerSessionId: 'parent' })
  // Checks every event, not just the last, since an early one could show the key's first piece.
  expect(JSON.stringify(told)).not.toContain(KEY.slice(0, 4))
})
