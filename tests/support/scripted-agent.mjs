#!/usr/bin/env node
// Agent without a model for tests. It uses the real protocol, and the prompt's first word selects an action. Environment variables:
// ORVO_SCRIPTED_STEP_MS slows it down; ORVO_SCRIPTED_MODE is its permission mode until another is chosen; ORVO_SCRIPTED_SIGN_IN
// names a file without which it requires a sign-in (`--login` creates it); ORVO_SCRIPTED_RECORD names a file to which it appends
// each prompt as JSON; with ORVO_SCRIPTED_STEERS it takes prompts within a running turn, as Claude Code and Codex do.
import { execFile, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable, Writable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { agent, ndJsonStream, PROTOCOL_VERSION, RequestError } from '@agentclientprotocol/sdk'
import { faults } from './scripted-faults.mjs'

const {
  ORVO_SCRIPTED_MODE: usualMode = 'ask',
  ORVO_SCRIPTED_RECORD: record,
  ORVO_SCRIPTED_SIGN_IN: signIn,
  ORVO_SCRIPTED_STEERS: steers,
  ORVO_SCRIPTED_STEP_MS: stepMs = '300',
} = process.env
if (process.argv.includes('--login')) {
  writeFileSync(signIn, 'signed in')
  console.log('Signed in.')
  process.exit(0)
}

const memory = join(tmpdir(), `orvo-scripted-agent-${process.getuid?.() ?? 0}`)
const remembered = id => join(memory, `${id}.json`)
function remember(id, session) {
  mkdirSync(memory, { recursive: true })
  writeFileSync(remembered(id), JSON.stringify(session))
}
/** Maps a session id to its folder, prompts, options, and whether it was stopped. */
const sessions = new Map()
/** Functions that stop a running sub-agent, by its session id. */
const stops = new Map()

const NAMES = { ask: 'Ask', fullAccess: 'Full access', plan: 'Plan', small: 'Small', large: 'Large' }
const DESCRIPTIONS = { large: 'For hard work · $5/$25 per Mtok' }
const choice = (id, category, name, currentValue, values) => ({
  type: 'select',
  id,
  category,
  name,
  currentValue,
  options: values.map(value => ({ value, name: NAMES[value], description: DESCRIPTIONS[value] })),
})
const options = session => [
  choice('model', 'model', 'Model', session.model, ['small', 'large']),
  choice('mode', 'mode', 'Permissions', session.mode, ['ask', 'fullAccess', 'plan']),
]
const commands = {
  sessionUpdate: 'available_commands_update',
  availableCommands: [
    { name: 'long', description: 'Works until it is stopped', input: { hint: 'steps' } },
    { name: 'compact', description: 'Shortens the conversation' },
  ],
}

class Stopped extends Error {}

/** Functions for a scene to communicate with the client during a turn. */
function turnOf(client, sessionId, session) {
  const update = change => client.notify('session/update', { sessionId, update: change })
  const pause = async () => {
    await sleep(Number(stepMs))
    if (session.stopped) throw new Stopped()
  }
  const turn = {
    session,
    sessionId,
    client,
    scene: (name, ...words) => scenes[name](turn, ...words),
    update,
    pause,
    async say(text, kind = 'agent_message_chunk') {
      for (const word of text.match(/\S+\s*/g) ?? []) {
        await update({ sessionUpdate: kind, content: { type: 'text', text: word } })
        await sleep(Number(stepMs) / 10)
        if (session.stopped) throw new Stopped()
      }
    },
    async tool(title, kind, details, work) {
      const toolCallId = randomUUID()
      await update({ sessionUpdate: 'tool_call', toolCallId, title, kind, status: 'pending', ...details })
      await pause()
      const end = await work(toolCallId)
      await update({ sessionUpdate: 'tool_call_update', toolCallId, status: 'completed', ...end })
      // The model reads what was added together with the tool's result.
      for (const order of session.added?.splice(0) ?? []) await turn.say(`Noted: ${order}`)
    },
    /** Asks for permission. `always` is the id under which it can be granted for the whole session. */
    async permit(toolCallId, title, { always, ...extra } = {}) {
      if (always && session.allowed.includes(always)) return true
      const { outcome } = await client.request('session/request_permission', {
        sessionId,
        toolCall: { toolCallId, title, ...extra },
        options: [
          { optionId: 'yes', name: 'Allow', kind: 'allow_once' },
          ...(always ? [{ optionId: 'always', name: `Always allow ${always}`, kind: 'allow_always' }] : []),
          { optionId: 'no', name: 'Reject', kind: 'reject_once' },
        ],
      })
      if (outcome.outcome === 'cancelled') throw new Stopped()
      if (outcome.optionId === 'always') {
        session.allowed.push(always)
        remember(sessionId, session)
      }
      return outcome.optionId !== 'no'
    },
  }
  return turn
}

/** Lets a sub-agent do some work in a session of its own. */
async function subagent({ client, sessionId: parent, session, update }, title, order, work) {
  const sessionId = randomUUID()
  const own = { cwd: session.cwd, stopped: false }
  stops.set(sessionId, () => (own.stopped = true))
  const note = news => update({ sessionUpdate: 'subagent_update', sessionId, ...news })
  await note({ title, description: 'explorer', capabilities: { cancel: {} }, state: { state: 'running' } })
  const child = turnOf(client, sessionId, own)
  const content = [{ type: 'text', text: order }]
  const message = { messageId: randomUUID(), senderSessionId: parent, recipientSessionId: sessionId, content }
  await child.update({ sessionUpdate: 'session_message', ...message })
  const stopReason = await work(child).then(
    () => 'end_turn',
    () => 'cancelled',
  )
  stops.delete(sessionId)
  await note({ state: { state: 'idle', stopReason } })
}

const text = value => [{ type: 'content', content: { type: 'text', text: value } }]
const plan = (turn, ...states) =>
  turn.update({
    sessionUpdate: 'plan',
    entries: ['Read the notes', 'Write the notes'].map((content, i) => ({
      content,
      priority: 'medium',
      status: states[i],
    })),
  })

/** The smallest value that a JSON schema allows. */
function valueFor({ enum: values, items, properties = {}, type }) {
  if (values) return values[0]
  if (type === 'array') return items ? [valueFor(items)] : []
  if (type === 'boolean') return true
  if (type === 'integer' || type === 'number') return 1
  if (type === 'string') return 'text'
  return Object.fromEntries(Object.entries(properties).map(([name, schema]) => [name, valueFor(schema)]))
}

/** Sends a long answer in chunks of about 50 characters, at the given rate. */
async function pour({ session, update }, kilobytes, perSecond, start, line, end = '') {
  let all = start
  for (let n = 1; all.length < Number(kilobytes) * 1000; n++) all += line(n)
  all += end
  const started = performance.now()
  for (let at = 0, sent = 0; at < all.length; at += 50) {
    const content = { type: 'text', text: all.slice(at, at + 50) }
    void update({ sessionUpdate: 'agent_message_chunk', content })
    const ahead = (++sent / Number(perSecond)) * 1000 - (performance.now() - started)
    if (ahead > 1) await sleep(ahead)
    if (session.stopped) throw new Stopped()
  }
  await update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'The end.' } })
}

const ownServer = ({ mcpServers }) => mcpServers.find(known => known.name.startsWith('velmora-thread-'))
async function callTool(session, name, args) {
  const server = ownServer(session)
  const headers = Object.fromEntries(server.headers.map(header => [header.name, header.value]))
  const params = { name, arguments: args }
  const body = JSON.stringify({ jsonrpc: '2.0', id: randomUUID(), method: 'tools/call', params })
  const response = await fetch(server.url, { method: 'POST', headers, body })
  return (await response.json()).result
}

const scenes = {
  ...faults,
  /** `json`: a value for the schema in the prompt, with some text around it. */
  async json({ session, say }) {
    const [, schema = '{}'] = /schema:\s*(\{.*\})/s.exec(session.said.at(-1)) ?? []
    await say(`Here it is: ${JSON.stringify(valueFor(JSON.parse(schema)))}`)
  },
  /** `edit [FILE] [WORDS]`: thoughts, a plan, a read, and a change that needs permission. */
  async edit(turn, name = 'NOTES.md', ...words) {
    const path = join(turn.session.cwd, name)
    const line = words.join(' ') || 'A line from the scripted agent.'
    await turn.say('The person wants a note. ', 'agent_thought_chunk')
    await plan(turn, 'in_progress', 'pending')
    const oldText = existsSync(path) ? readFileSync(path, 'utf8') : null
    const locations = [{ path }]
    await turn.tool(`Read ${name}`, 'read', { locations }, () => ({
      content: text(oldText ?? 'No such file'),
    }))
    await plan(turn, 'completed', 'in_progress')
    const newText = `${oldText ?? ''}${line}\n`
    const content = [{ type: 'diff', path, oldText, newText }]
    await turn.tool(`Edit ${name}`, 'edit', { locations, content }, async toolCallId => {
      const asks = turn.session.mode !== 'fullAccess'
      if (
        asks &&
        !(await turn.permit(toolCallId, `Edit ${name}`, {
          kind: 'edit',
          content,
          always: `edits of ${name}`,
        }))
      )
        return { status: 'failed', content: text('The person said no.') }
      writeFileSync(path, newText)
      return { content }
    })
    await plan(turn, 'completed', 'completed')
    await turn.update({
      sessionUpdate: 'usage_update',
      used: 12_000,
      size: 200_000,
      // Sum of the session, as reported by real agents.
      cost: { amount: (turn.session.cost = (turn.session.cost ?? 0) + 0.02), currency: 'USD' },
    })
    await turn.say(`I looked after \`${name}\`.`)
  },
  async ask(turn) {
    const answer = await turn.client.request('elicitation/create', {
      sessionId: turn.sessionId,
      mode: 'form',
      message: 'Before I begin:',
      requestedSchema: {
        type: 'object',
        required: ['color'],
        properties: {
          color: { type: 'string', title: 'Which colour?', enum: ['red', 'blue'] },
          count: { type: 'integer', title: 'How many?', minimum: 1, maximum: 9, default: 3 },
          note: { type: 'string', title: 'Anything else?' },
        },
      },
    })
    await turn.say(`You said: ${answer.action} ${JSON.stringify(answer.content ?? null)}`)
  },
  async plan(turn) {
    const content = text('# Plan\n\n1. Look around\n2. Write it down')
    await turn.tool('Ready to code?', 'switch_mode', { content }, async toolCallId => {
      const goesOn = await turn.permit(toolCallId, 'Ready to code?', { kind: 'switch_mode', content })
      if (goesOn && turn.session.mode === 'plan') {
        turn.session.mode = 'ask'
        await turn.update({ sessionUpdate: 'config_option_update', configOptions: options(turn.session) })
      }
      await turn.say(goesOn ? 'Then I begin.' : 'Then I plan on.')
      return {}
    })
  },
  /** `command [COMMAND]`: asks for permission to run a command. */
  async command(turn, ...words) {
    const command = words.join(' ') || 'npm test'
    const rawInput = { command }
    await turn.tool(`\`${command}\``, 'execute', { rawInput }, async toolCallId => {
      const isAllowed = await turn.permit(toolCallId, command, {
        kind: 'execute',
        rawInput,
        always: 'npm test',
      })
      return isAllowed ? { content: text('All is well') } : { status: 'failed' }
    })
  },
  /** `commands [COMMAND]…`: asks for permission to run several commands, all at once. */
  async commands(turn, ...commands) {
    await Promise.all(commands.map(command => turn.scene('command', command)))
  },
  async run(turn) {
    const command = 'echo checking; echo "2 problems" >&2; exit 3'
    await turn.tool(`\`${command}\``, 'execute', { rawInput: { command } }, async () => {
      const { code, output } = await new Promise(done =>
        execFile('sh', ['-c', command], (error, out, err) =>
          done({ code: error?.code ?? 0, output: out + err }),
        ),
      )
      return {
        status: code ? 'failed' : 'completed',
        content: text(output),
        rawOutput: { exitCode: code, output },
      }
    })
    await turn.say('The check found 2 problems.')
  },
  async long(turn, steps = '100000') {
    for (let step = 1; step <= Number(steps); step++) {
      await turn.say(`Step ${step}. `)
      await sleep(5)
    }
  },
  /** Starts a sub-agent that writes a file and reports. */
  async delegate(turn) {
    await subagent(turn, 'Look around', 'Find the cart, and note it in CART.md.', async child => {
      const path = join(turn.session.cwd, 'CART.md')
      const content = [{ type: 'diff', path, oldText: null, newText: 'In src\n' }]
      await child.tool('Write CART.md', 'edit', { content, locations: [{ path }] }, () => {
        writeFileSync(path, 'In src\n')
        return { content }
      })
      await child.say('I found it.')
    })
    await turn.say('It is there.')
  },
  /** Starts two sub-agents that work until they are stopped. */
  async team(turn) {
    const work = name =>
      subagent(turn, name, `${name}.`, async child => {
        for (;;) await child.say('Looking. ')
      })
    await Promise.all([work('Read the code'), work('Read the docs')])
    await turn.say('Both have ended.')
  },
  /** `use TOOL ARGUMENTS`: calls a tool of the application and says its result. */
  async use({ session, say, tool }, name, ...json) {
    const rawInput = JSON.parse(json.join(' ') || '{}')
    let answer
    await tool(`mcp__${ownServer(session).name}__${name}`, 'other', { rawInput }, async () => {
      const result = await callTool(session, name, rawInput)
      answer = result.content[0].text
      return { status: result.isError ? 'failed' : 'completed', content: text(answer) }
    })
    await say(answer)
    return answer
  },
  /** `again TOOL [PROMPT]`: gives another agent a prompt by one of the application's tools. By default, it is this prompt. */
  async again(turn, name, ...words) {
    const listed = await Promise.all(
      ['list_threads', 'list_agents'].map(tool => callTool(turn.session, tool, {})),
    )
    const [{ threads }, { agents }] = listed.map(({ structuredContent }) => structuredContent)
    const said = words.join(' ') || `again ${name}`
    const args = { threadId: threads[0]?.id, handle: agents[0]?.handle, text: said, message: said }
    await turn.scene('use', name, JSON.stringify(args))
  },
  /** Calls a tool of a server, but reports it as a command, as some agents do. */
  async borrow({ say, tool }) {
    const rawInput = { server: 'shelf', tool: 'find_book', arguments: {} }
    await tool('shelf: find_book', 'execute', { rawInput }, () => ({ content: text('A book') }))
    await say('I have it.')
  },
  /** Lists the tool servers that it was given, without the application's own. */
  async servers({ session, say }) {
    const names = session.mcpServers.map(({ name }) => name).filter(name => !name.startsWith('velmora-'))
    await say(`Given: ${names.join(', ') || 'none'}`)
  },
  /** `time TOOL COUNT`: calls a tool repeatedly and says the response times in milliseconds. */
  async time({ session, say }, name, count = '20') {
    const times = []
    for (let n = 0; n < Number(count); n++) {
      const start = performance.now()
      await callTool(session, name, {})
      times.push((performance.now() - start).toFixed(1))
    }
    await say(times.join(' '))
  },
  /** `serve [COMMAND]`: starts a command that keeps running after the call, and writes to a log file. It is a server by default. */
  async serve({ session, say, tool }, ...words) {
    const log = join(session.cwd, 'server.log')
    const work = words.join(' ') || 'while :; do echo "listening on localhost:4321"; sleep 1; done'
    const command = `{ ${work}; } > "${log}" 2>&1`
    await tool('Start the server', 'execute', { rawInput: { command } }, async () => {
      spawn('sh', ['-c', command], { stdio: 'ignore', detached: true }).unref()
      return { content: text('Started') }
    })
    await say('It runs.')
  },
  /** `wake ORDER`: leaves a command running until the file `go` exists, and then does what the order says by itself. */
  async wake(turn, ...order) {
    const command = 'until [ -e go ]; do sleep 0.05; done'
    let ended
    await turn.tool('Build', 'execute', { rawInput: { command } }, async () => {
      const build = spawn('sh', ['-c', command], { cwd: turn.session.cwd, stdio: 'ignore' })
      ended = once(build, 'exit')
      return { content: text('It runs in the background.') }
    })
    await turn.say(`I wait for the build.${turn.session.tellsWaiting ? '\n\nWAITING' : ''}`)
    void ended.then(async () => {
      turn.session.stopped = false
      await turn.scene(...order).catch(() => {})
      // This is how Claude Code reports the end of such work.
      const _meta = { '_claude/origin': { kind: 'task-notification' } }
      await turn.update({ sessionUpdate: 'usage_update', used: 13_000, size: 200_000, _meta })
    })
  },
  async picture({ tool }) {
    const content = { type: 'image', data: 'AQID', mimeType: 'image/png' }
    await tool('Take a screenshot', 'other', {}, () => ({ content: [{ type: 'content', content }] }))
  },
  /** `tools COUNT`: short tool calls, one after another. */
  async tools(turn, count = '20') {
    for (let i = 1; i <= Number(count); i++)
      await turn.tool(
        `Look at ${i}`,
        'read',
        {},
        async () => (await sleep(20), { content: text(`Line ${i}`) }),
      )
    await turn.say('Looked at everything.')
  },
  /** `prose KILOBYTES PER_SECOND`: a long formatted answer in chunks of about 50 characters. */
  async prose(turn, kilobytes = '40', perSecond = '200') {
    const paragraph = (n, words) => `Sentence ${n} explains the cart, and \`src/cart.ts\` too. `.repeat(words)
    const section = n =>
      `## Part ${n}\n\n${paragraph(n, 8)}\n\n- first **point**\n- second point of ${n}\n\n` +
      `\`\`\`ts\n${`const line${n} = 'of code'\n`.repeat(12)}\`\`\`\n\n`
    await pour(turn, kilobytes, perSecond, '', section)
  },
  /** `endless paragraph|lines|list|code|table KILOBYTES PER_SECOND`: an answer that consists of one long block. */
  async endless(turn, kind, kilobytes = '100', perSecond = '200') {
    const [start, line] = {
      paragraph: ['', n => `Sentence ${n} explains the **cart**, and \`src/cart.ts\` too. `],
      lines: ['', n => `Line ${n} explains the cart\n`],
      list: ['', n => `- point ${n} of the **cart**\n`],
      code: ['```ts\n', n => `const line${n} = 'of code'\n`],
      table: ['| a | b |\n| - | - |\n', n => `| row ${n} | of the **cart** |\n`],
    }[kind]
    await pour(turn, kilobytes, perSecond, start, line, kind === 'code' ? '```\n\n' : '')
  },
  async flood(turn, count = '20000') {
    for (let i = 0; i < Number(count); i++)
      void turn.update({
        sessionUpdate: 'agent_message_chunk',
        content: { type: 'text', text: `word ${i} ` },
      })
    await turn.say('end')
  },
  async '/compact'({ say, update }) {
    await update({ sessionUpdate: 'usage_update', used: 3000, size: 200_000 })
    await say('It is shorter now.')
  },
  /** Answers the application's request for a thread's title. */
  async Title(turn, ...words) {
    await turn.say(words.slice(-4).join(' '))
  },
  // The following methods answer the requests of a task's steps.
  async Plan(turn, ...words) {
    await turn.scene(
      'use',
      'write_task_plan',
      JSON.stringify({ markdown: `1. Write the notes\n2. Check them` }),
    )
    await turn.say(`Planned ${words[0]}.`)
  },
  async Split(turn) {
    const slices = [
      { key: 'notes', title: 'Write the notes', size: 's' },
      { key: 'check', title: 'Check the notes', size: 's', dependsOn: ['notes'] },
    ]
    await turn.scene('use', 'propose_task_slices', JSON.stringify({ slices }))
  },
  async Implement(turn, _task, number, ...words) {
    if (words.join(' ').includes('Ask first')) {
      const question = { ask: 'Which database?', blocked: true }
      return await turn.scene('use', 'suggest_next_step', JSON.stringify(question))
    }
    await turn.scene('edit', 'NOTES.md', `Work on ${number}`)
  },
  async Fix(turn, _task, number) {
    await turn.scene('edit', 'NOTES.md', `Mended ${number}`)
  },
  /** The first review requests changes, the next one approves. */
  async Review(turn) {
    const notes = join(turn.session.cwd, 'NOTES.md')
    const isMended = existsSync(notes) && readFileSync(notes, 'utf8').includes('Mended')
    const findings = [
      {
        severity: 'major',
        file: 'NOTES.md',
        line: 1,
        body: 'Say **who** wrote it.',
        options: ['Sign it', 'Drop it'],
      },
      { severity: 'nit', file: 'README.md', body: 'Mention the notes.' },
    ]
    const report = isMended ? { verdict: 'approve' } : { verdict: 'changesRequested', findings }
    await turn.scene('use', 'report_task_review', JSON.stringify(report))
  },
  async Verify(turn) {
    await turn.scene('use', 'report_task_verification', JSON.stringify({ passed: true }))
  },
  /** Answers the application's request to split changes into commits: one for each file. */
  async Arrange(turn) {
    const { files } = JSON.parse(await turn.scene('use', 'list_changed_files'))
    for (const { chunkIds, path } of files)
      await turn.scene('use', 'commit', JSON.stringify({ message: `Change ${path}`, chunkIds }))
    await turn.scene('use', 'finish_commit_plan')
  },
  /** Answers the application's request to group the changes of a pull request, but only groups the first one. */
  async Group(turn) {
    const { chunks } = JSON.parse(await turn.scene('use', 'list_pull_request_changed_chunks'))
    await turn.scene('use', 'report_grouping_progress', '{"percent":50}')
    const [first] = chunks
    const group = { label: 'First of all', rationale: `See ${first.path}`, chunkIds: [first.id] }
    await turn.scene('use', 'report_pull_request_semantic_groups', JSON.stringify({ groups: [group] }))
  },
  async Discuss(turn) {
    await turn.say('Good point. I would do it **this** way.')
  },
  /** Answers the application's request for a task's title. */
  async Suggest(turn) {
    await turn.say('{"title": "Write the notes", "size": "s"}')
  },
  async Recap(turn) {
    await turn.say('The notes are written. Try `cat NOTES.md`.')
  },
  /** Answers the application's request for a commit message, or for the description of a pull request. */
  async Write(turn) {
    const isPull = turn.session.said.at(-1).includes('pull request')
    await turn.say(
      isPull
        ? '{"title": "Add what was missing", "body": "It was **asked** for."}'
        : '{"message": "feat: add what was missing\\n\\nIt was asked for."}',
    )
  },
  /** Answers a terminal's request for a command. */
  async Command(turn) {
    await turn.say('```sh\necho suggested\n```')
  },
  /** Repeats the prompt including its line breaks. */
  async say(turn) {
    await turn.say(turn.session.said.at(-1).trim().slice('say '.length) || 'Hello.')
  },
  async account({ say, session }) {
    await say(`${process.env.SCRIPTED_ACCOUNT ?? 'own'} ${session.said.length}`)
  },
  /** Adds a line to `.env`, and says its own key in two chunks. */
  async keys({ client, session, sessionId, update }) {
    const path = join(session.cwd, '.env')
    const { content } = await client.request('fs/read_text_file', { sessionId, path })
    await client.request('fs/write_text_file', { sessionId, path, content: `${content}MORE=1\n` })
    const key = process.env.SCRIPTED_API_KEY
    for (const text of ['It is ', key.slice(0, 9), key.slice(9), ' indeed.'])
      await update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } })
  },
}

function steer({ params: { sessionId, prompt: blocks } }) {
  const { added } = sessions.get(sessionId)
  added?.push(blocks.at(-1).text)
  return { outcome: added ? 'injected' : 'promptRequired' }
}

async function prompt({ params: { sessionId, prompt: blocks }, client }) {
  const session = sessions.get(sessionId)
  if (!session) throw RequestError.resourceNotFound(sessionId)
  session.stopped = false
  session.tellsWaiting = blocks.some(({ text }) => text?.includes('the line "WAITING"'))
  if (record) {
    const texts = blocks.flatMap(({ text }) => text ?? [])
    const { cwd, mode, model } = session
    appendFileSync(record, `${JSON.stringify({ cwd, mode, model, texts })}\n`)
  }
  // The application's own instructions come before the person's text.
  const said = blocks.findLast(({ type }) => type === 'text')?.text ?? ''
  const isKnown = order => Object.hasOwn(scenes, order.trim().split(/\s+/)[0])
  // Prompts that were sent during one step arrive together.
  const paragraphs = said.split('\n\n')
  const orders = paragraphs.every(isKnown) ? paragraphs : [said]
  const turn = turnOf(client, sessionId, session)
  session.added = []
  try {
    for (const order of orders) {
      session.said.push(order)
      remember(sessionId, session)
      const [first, ...words] = order.trim().split(/\s+/)
      await (isKnown(order) ? scenes[first](turn, ...words) : scenes.edit(turn))
    }
    return { stopReason: 'end_turn' }
  } catch (error) {
    if (error instanceof Stopped) return { stopReason: 'cancelled' }
    throw error
  } finally {
    delete session.added
  }
}

function requireSignIn() {
  if (signIn && !existsSync(signIn)) throw RequestError.authRequired()
}

void agent({ name: 'scripted-agent' })
  .onRequest('initialize', () => ({
    protocolVersion: PROTOCOL_VERSION,
    agentInfo: { name: 'scripted-agent', title: 'Scripted agent', version: '1.0.0' },
    agentCapabilities: {
      loadSession: true,
      promptCapabilities: { image: true, embeddedContext: true },
      sessionCapabilities: { list: {}, close: {} },
      mcpCapabilities: { http: true },
    },
    _meta: { steering: { supported: !!steers } },
    authMethods: signIn ? [{ type: 'terminal', id: 'login', name: 'Sign in', args: ['--login'] }] : [],
  }))
  .onRequest('authenticate', () => requireSignIn())
  .onRequest('session/new', ({ params: { cwd, mcpServers }, client }) => {
    requireSignIn()
    const sessionId = randomUUID()
    const session = { cwd, mcpServers, said: [], allowed: [], model: 'small', mode: usualMode }
    sessions.set(sessionId, session)
    setTimeout(() => void client.notify('session/update', { sessionId, update: commands }), 0)
    return { sessionId, configOptions: options(session) }
  })
  .onRequest('session/load', async ({ params: { sessionId, cwd, mcpServers }, client }) => {
    requireSignIn()
    if (!existsSync(remembered(sessionId))) throw RequestError.resourceNotFound(sessionId)
    const session = { ...JSON.parse(readFileSync(remembered(sessionId), 'utf8')), cwd, mcpServers }
    sessions.set(sessionId, session)
    for (const said of session.said) {
      const content = { type: 'text', text: said }
      await client.notify('session/update', {
        sessionId,
        update: { sessionUpdate: 'user_message_chunk', content },
      })
      await client.notify('session/update', {
        sessionId,
        update: { sessionUpdate: 'agent_message_chunk', content },
      })
    }
    return { configOptions: options(session) }
  })
  .onRequest('session/list', () => ({
    sessions: [...sessions].map(([sessionId, { cwd }]) => ({ sessionId, cwd })),
  }))
  .onRequest('session/close', ({ params }) => void sessions.delete(params.sessionId))
  .onRequest('session/set_config_option', ({ params: { sessionId, configId, value } }) => {
    const session = sessions.get(sessionId)
    session[configId] = value
    if (configId === 'mode') session.allowed = []
    return { configOptions: options(session) }
  })
  .onRequest('session/prompt', prompt)
  .onRequest('_session/steering', params => params, steer)
  .onNotification('session/cancel', ({ params }) => {
    stops.get(params.sessionId)?.()
    const session = sessions.get(params.sessionId)
    if (session && !session.deaf) session.stopped = true
  })
  .connect(ndJsonStream(Writable.toWeb(process.stdout), Readable.toWeb(process.stdin)))
  .closed.then(() => process.listenerCount('SIGTERM') || process.exit(0))
