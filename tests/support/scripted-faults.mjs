import { spawn } from 'node:child_process'
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { RequestError } from '@agentclientprotocol/sdk'

/** Scenes in which the scripted agent fails or breaks the protocol. */
export const faults = {
  /** Sends text without end. */
  async babble(turn) {
    const content = { type: 'text', text: 'blah '.repeat(100_000) }
    for (;;) await turn.update({ sessionUpdate: 'agent_message_chunk', content })
  },
  async outside(turn) {
    await turn.client
      .request('fs/write_text_file', { sessionId: turn.sessionId, path: '/etc/orvo-test', content: 'x' })
      .catch(error => turn.say(`Refused: ${error.message}`))
  },
  async fail(turn) {
    await turn.say('I try. ')
    throw new RequestError(-32603, `The model is overloaded. (key ${process.env.SCRIPTED_API_KEY ?? 'none'})`)
  },
  async crash(turn) {
    await turn.say('I fall. ')
    process.exit(7)
  },
  async hang(turn) {
    await turn.say('I wait. ')
    turn.session.deaf = true
    await new Promise(() => {})
  },
  /** Writes a line every half second, also after it was stopped. */
  async ignore({ session, tool }) {
    session.deaf = true
    const path = join(session.cwd, 'LINES.md')
    for (let line = 1; ; line++)
      await tool(`Write line ${line}`, 'edit', { locations: [{ path }] }, async () => {
        await sleep(500)
        appendFileSync(path, `${line}\n`)
        return { content: [] }
      })
  },
  async broken(turn) {
    await turn.say('I stammer. ')
    process.stdout.write('{"jsonrpc":"2.0","method":"session/upd\n')
    await new Promise(() => {})
  },
  /** Sends a plan whose entries lack required fields. */
  async careless({ sessionId, say }) {
    const update = { sessionUpdate: 'plan', entries: [{ content: 'Think' }, {}] }
    const params = { sessionId, update }
    process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', method: 'session/update', params })}\n`)
    await say('Planned.')
  },
  async late({ update, say }) {
    await say('On time.')
    const content = { type: 'text', text: 'Too late.' }
    setTimeout(() => void update({ sessionUpdate: 'agent_message_chunk', content }), 50)
  },
  /** Ends the turn while its command still runs: at once, or when it is stopped. The command's end is reported when it comes. */
  async abandon({ pause, update }, seconds, until) {
    const command = `sleep ${seconds}`
    const call = { toolCallId: command, title: command, kind: 'execute', status: 'in_progress' }
    spawn('sh', ['-c', command], { stdio: 'ignore', detached: true }).on('exit', code => {
      const { toolCallId } = call
      const status = code === 0 ? 'completed' : 'failed'
      void update({ sessionUpdate: 'tool_call_update', toolCallId, status })
    })
    await update({ sessionUpdate: 'tool_call', ...call, rawInput: { command } })
    while (until === 'stopped') {
      await pause()
      await sleep(20)
    }
  },
  /** Exits while a child process still holds its output open. */
  async orphan({ say }) {
    await say('I leave a child. ')
    spawn('sleep', ['60'], { stdio: ['ignore', 'inherit', 'ignore'], detached: true })
    process.exit(7)
  },
  async shout({ tool, say }) {
    const title = 'A'.repeat(20_000_000)
    await tool(title, 'other', { rawInput: { title } }, () => ({
      content: [{ type: 'content', content: { type: 'text', text: title } }],
    }))
    await say('Heard?')
  },
  /** Neither the agent nor its child ends on SIGTERM. */
  async stubborn({ say }) {
    process.on('SIGTERM', () => {})
    setInterval(() => {}, 1000)
    process.stdin.on('close', () => {})
    const script = `process.on('SIGTERM', () => {}); setInterval(() => {}, 1000)`
    const { pid } = spawn(process.execPath, ['-e', script], { stdio: 'ignore', detached: true })
    await say(`${process.pid} ${pid}`)
  },
  /** When it is stopped, the turn ends as if it were complete. */
  async tidy({ session, say }) {
    await say('I tidy up. ')
    while (!session.stopped) await sleep(5)
  },
  async stray(turn) {
    await turn.say('I answer. ')
    process.stdout.write('{"jsonrpc":"2.0","id":98765,"result":{}}\n')
    await new Promise(() => {})
  },
}
