#!/usr/bin/env node
// The minimum that an agent can support: sessions and prompts, but neither loading old sessions nor options. `edit FILE WORDS`
// writes through the application, and `later FILE WORDS` does so once the file `go` exists; other prompts are repeated.
import { existsSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'

let lastId = 0
let stop
const asked = new Map()
const send = message => process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
const request = (method, params) =>
  new Promise((resolve, reject) => {
    asked.set(++lastId, { resolve, reject })
    send({ id: lastId, method, params })
  })

let cwd = ''
async function prompt({ sessionId, prompt: blocks }) {
  const update = change => send({ method: 'session/update', params: { sessionId, update: change } })
  const say = text => update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } })
  const said = blocks.findLast(({ type }) => type === 'text').text
  const [first, file, ...words] = said.trim().split(' ')
  const stopped = new Promise(done => (stop = () => done('cancelled')))
  if (first === 'long') {
    const timer = setInterval(() => say('on and on '), 5)
    await stopped
    clearInterval(timer)
    return { stopReason: 'cancelled' }
  }
  while (first === 'later' && !existsSync(`${cwd}/go`)) await sleep(20)
  if (first === 'edit' || first === 'later') {
    const path = `${cwd}/${file}`
    const toolCallId = `edit-${lastId}`
    update({ sessionUpdate: 'tool_call', toolCallId, title: `Edit ${file}`, kind: 'edit' })
    const { outcome } = await request('session/request_permission', {
      sessionId,
      toolCall: { toolCallId, title: `Edit ${file}` },
      options: [
        { optionId: 'go', name: 'Allow', kind: 'allow_once' },
        { optionId: 'no', name: 'Reject', kind: 'reject_once' },
      ],
    })
    if (outcome.outcome === 'cancelled') return { stopReason: 'cancelled' }
    if (outcome.optionId === 'go')
      await request('fs/write_text_file', { sessionId, path, content: `${words.join(' ')}\n` })
    update({ sessionUpdate: 'tool_call_update', toolCallId, status: 'completed' })
  }
  say(`You said: ${said}`)
  return { stopReason: 'end_turn' }
}

const methods = {
  initialize: () => ({ protocolVersion: 1 }),
  'session/new': params => {
    cwd = params.cwd
    return { sessionId: `small-${process.pid}` }
  },
  'session/prompt': prompt,
}
createInterface({ input: process.stdin })
  .on('line', async line => {
    const { id, method, params, result, error } = JSON.parse(line)
    if (!method) {
      const waiting = asked.get(id)
      asked.delete(id)
      return error ? waiting?.reject(error) : waiting?.resolve(result)
    }
    if (method === 'session/cancel') return stop?.()
    if (id === undefined) return
    if (!methods[method]) return send({ id, error: { code: -32601, message: 'Method not found' } })
    try {
      send({ id, result: await methods[method](params) })
    } catch (failure) {
      send({ id, error: { code: -32603, message: failure.message } })
    }
  })
  .on('close', () => process.exit(0))
