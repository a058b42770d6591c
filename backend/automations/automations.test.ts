import { execFileSync } from 'node:child_process'
import dns from 'node:dns'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, type Mock, vi } from 'vitest'
import { createAutomationNode, newAutomation } from '@shared/automations/new-automation.ts'
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import { normalizeAutomationGraph } from '@shared/automations/normalize.ts'
import type {
  Automation,
  AutomationDebugRun,
  AutomationDebugRunSummary,
  AutomationGraph,
} from '@shared/automations/records.ts'
import type { AutomationChain } from '@shared/automations/chain.ts'
import type { AutomationActionRequest } from '@shared/contract/automations.ts'
import type { CommandName, CommandPayload, CommandResult } from '@shared/contract/index.ts'
import type { AppData } from '@shared/contract/workspace.ts'
import type { AgentWork, ThreadWork, WorkEnd } from '../ai/work-threads.ts'
import { openBackend, type RunningBackend } from '../service.ts'
import { listProjects, putPart, putProject, readAppData, readPart } from '../workspace/app-data.ts'
import { createAutomationsService } from './automations-service.ts'
import { lengthen } from '../chains.ts'
import { runShell } from './shell.ts'

let folder: string
let backend: RunningBackend
let service: ReturnType<typeof createAutomationsService>

function run<N extends CommandName>(name: N, payload: CommandPayload<N>): CommandResult<N> {
  return service.handlers[name]!(payload) as CommandResult<N>
}
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-automations-'))
  process.env.ORVO_DATA = join(folder, 'data')
  mkdirSync(join(folder, 'shop'))
  backend = openBackend(() => {})
  const { documents } = backend.database
  putProject(documents, { id: 'p', name: 'shop', path: join(folder, 'shop'), scriptGroups: [] })
  documents.put('settings', 'app', {
    globalVariables: [{ id: 'g', name: 'token', value: 'sesame', description: '' }],
  })
  service = createAutomationsService(backend, {
    work: {} as never,
    invoke: () => Promise.resolve([]) as never,
    commentOnTask: () => null as never,
    findTaskWork: () => null as never,
    runShell,
  })
})
afterEach(async () => {
  await service.close?.()
  backend.close()
  delete process.env.ORVO_DATA
  rmSync(folder, { recursive: true, force: true })
})

type Step = [id: string, type: AutomationNodeType, data: Record<string, unknown>]
/** Runs an automation with these steps. Connections are written as "a>b", or as "a:true>b" if they begin at a named output. */
async function runThrough(steps: readonly Step[], edges: string): Promise<AutomationDebugRun> {
  const nodes = [['start', 'manualTrigger', {}] as Step, ...steps].map(([id, type, data]) => {
    const node = createAutomationNode(type, { x: 0, y: 0 }, id)
    return { ...node, data: { ...node.data, label: id, ...data } }
  })
  const links = edges.split(' ').map(edge => {
    const [, source = '', sourceHandle = null, target = ''] = /(\w+)(?::(\w+))?>(\w+)/.exec(edge)!
    return { id: edge, source, sourceHandle, target }
  })
  const graph = { nodes, edges: links, viewport: null }
  const automation: Automation = { id: 'a', projectId: 'p', name: 'A', enabled: true, graph, updatedAt: '' }
  run('add_automation', { automation })
  run('fire_automation_trigger', { automationId: 'a', triggerNodeId: 'start', focus: true })
  await expect.poll(() => run('list_running_automation_executions', null)).toEqual([])
  const [newest] = run('list_automation_debug_runs', { automationId: 'a', limit: 50 })
  return run('get_automation_debug_run', { executionId: newest!.executionId })!
}
const valueOf = (result: AutomationDebugRun, id: string) =>
  result.steps.findLast(({ nodeId }) => nodeId === id)?.output?.value

it('follows the output of a condition, and joins both branches', async () => {
  const result = await runThrough(
    [
      ['log', 'readShellOutputAction', { command: 'echo three', outputVariable: 'log' }],
      [
        'is',
        'branchAction',
        { conditionLeft: '{{ log.stdout }}', conditionOp: 'contains', conditionRight: 'three' },
      ],
      ['yes', 'setVariableAction', { name: 'x', value: 'yes' }],
      ['no', 'setVariableAction', { name: 'x', value: 'no' }],
      ['last', 'setVariableAction', { name: 'y', value: '{{ x }} {{ token }}' }],
    ],
    'start>log log>is is:true>yes is:false>no yes>last no>last',
  )
  expect(result).toMatchObject({ status: 'succeeded' })
  expect(result.steps.map(({ nodeId }) => nodeId)).toEqual(['log', 'is', 'yes', 'last'])
  // The value of a global variable may be secret, so its name is shown instead.
  expect(valueOf(result, 'last')).toBe('yes •token•')
})

it.each(['token', 'env.OWN_WORD'])('hides a variable in errors, wherever they are shown: %s', async name => {
  vi.stubEnv('OWN_WORD', 'sesame')
  const result = await runThrough(
    [
      ['all', 'forEachAction', { items: '[1]', itemVariable: 'n', resultVariable: 'results' }],
      ['bad', 'forEachAction', { items: `{{ ${name} }}`, itemVariable: 'n' }],
    ],
    'start>all all:each>bad',
  )
  vi.unstubAllEnvs()
  expect(result.error).toMatch(/^all: .* bad: The items are no list in JSON: .*•(env\.)?\w+•/)
  expect(JSON.stringify(result)).not.toContain('sesame')
})

it('runs a loop for each item, then continues once with all results', async () => {
  const result = await runThrough(
    [
      ['all', 'forEachAction', { items: '[1, 2, 0]', itemVariable: 'n', resultVariable: 'results' }],
      ['one', 'readShellOutputAction', { command: 'echo $((6 / {{ n }}))', outputVariable: 'made' }],
      ['test', 'runShellCommandAction', { command: 'test {{ made.exitCode }} = 0' }],
      ['after', 'setVariableAction', { name: 'ok', value: '{{ results.map(r, r.ok) }}' }],
    ],
    'start>all all:each>one one>test all:done>after',
  )
  expect(valueOf(result, 'after')).toEqual([true, true, false])
  expect(
    result.steps.filter(({ nodeId }) => nodeId === 'one').map(({ iterationPath }) => iterationPath),
  ).toEqual(['0', '1', '2'])
  expect(result.status).toBe('failed')
})

it.each([
  'printf %s {{ log.stdout }} | wc -c',
  `sh -c 'printf %s "{{ log.stdout }}"' | wc -c`,
  `eval printf %s {{ log.stdout }} | wc -c`,
  `cat <<'EOF' | tr -d '\\n' | wc -c\n{{ log.stdout }}\nEOF`,
])('a value of 1 MB reaches the command whole: %s', async command => {
  const result = await runThrough(
    [
      [
        'log',
        'readShellOutputAction',
        { command: 'yes | head -c 1000000 | tr "\\n" "x"', outputVariable: 'log' },
      ],
      ['count', 'readShellOutputAction', { command }],
    ],
    'start>log log>count',
  )
  expect([result.error, valueOf(result, 'count')]).toMatchObject([undefined, { stdout: '1000000\n' }])
})
it.each([
  ['equals', 'three', 'true'],
  ['notEquals', 'three', 'false'],
  ['endsWith', 'ee', 'true'],
])('compares the output of a command without its last line break: %s', async (conditionOp, right, way) => {
  const condition = { conditionLeft: '{{ log.stdout }}', conditionOp, conditionRight: right }
  const result = await runThrough(
    [
      ['log', 'readShellOutputAction', { command: 'echo three', outputVariable: 'log' }],
      ['is', 'branchAction', condition],
    ],
    'start>log log>is',
  )
  expect(result.steps[1]!.outHandle).toBe(way)
})
it.each([
  ['abc123', 'abc123'],
  ['12e4567', '12e4567'],
  ['1234567', 1234567],
  ['{ "a": [1] }', { a: [1] }],
])('stores the value %s unchanged', async (value, stored) => {
  const result = await runThrough(
    [
      ['sha', 'readShellOutputAction', { command: `printf %s '${value}'`, outputVariable: 'sha' }],
      ['set', 'kvStorageAction', { operation: 'set', key: 'k', value: '{{ sha.stdout }}' }],
      ['get', 'kvStorageAction', { operation: 'get', key: 'k' }],
    ],
    'start>sha sha>set set>get',
  )
  expect([result.error, valueOf(result, 'get')]).toEqual([undefined, stored])
})

it.each([
  ['nothing else', '', undefined],
  ['a later step that reads the results', '{{ results.size() }}', 'succeeded'],
])('a run whose loop item has failed fails, after %s', async (_, value, after) => {
  const result = await runThrough(
    [
      ['all', 'forEachAction', { items: '[0, 1, 0]' }],
      ['one', 'runShellCommandAction', { command: 'exit {{ item }}' }],
      ['after', 'setVariableAction', { name: 'count', value }],
    ],
    'start>all all:each>one all:done>after',
  )
  const last = result.steps.find(({ nodeId }) => nodeId === 'after')
  expect([result.status, last?.status]).toEqual(['failed', after])
  expect(result.error).toContain(
    '1 of 3 items failed. The first error: one: The command ended with exit code 1',
  )
})

it('runs the passes of a loop one after the other if they change the same folder', async () => {
  const result = await runThrough(
    [
      ['all', 'forEachAction', { items: '["one", "two", "three"]', concurrency: 3 }],
      ['switch', 'runShellCommandAction', { command: 'echo {{ item }} > branch' }],
      ['build', 'readShellOutputAction', { command: 'cat branch', outputVariable: 'built' }],
      ['is', 'runShellCommandAction', { command: 'test {{ built.stdout }} = {{ item }}' }],
    ],
    'start>all all:each>switch switch>build build>is',
  )
  expect(result.error).toBeUndefined()
})

it('never interprets inserted values as code', async () => {
  const evil = `"; touch owned; echo '$(touch owned)\``
  const result = await runThrough(
    [
      ['set', 'setVariableAction', { name: 'evil', value: evil }],
      [
        'shell',
        'readShellOutputAction',
        { command: `echo {{ evil }} "{{ evil }}" '{{ evil }}'`, outputVariable: 'o' },
      ],
      [
        'row',
        'userDatabaseAction',
        { operation: 'insert', collection: 'c', document: '{ "a": "{{ evil }}" }', outputVariable: 'r' },
      ],
      ['file', 'writeFileAction', { path: 'notes/{{ r.a.size() }}.txt', content: '{{ r.a }}' }],
    ],
    'start>set set>shell shell>row row>file',
  )
  expect(result.error).toBeUndefined()
  expect(valueOf(result, 'shell')).toMatchObject({ stdout: `${evil} ${evil} ${evil}\n` })
  expect(readFileSync(join(folder, `shop/notes/${evil.length}.txt`), 'utf8')).toBe(evil)
  expect(existsSync(join(folder, 'shop/owned'))).toBe(false)
})

it.each([
  ['writeFileAction', { path: '../outside' }, 'outside the project'],
  ['writeFileAction', { path: 'link/new' }, 'outside the project'],
  ['writeFileAction', { path: 'nowhere', content: 'x' }, 'outside the project'],
  ['writeFileAction', { path: 'pipe', content: 'x', mode: 'append' }, 'no plain file'],
  ['writeFileAction', { path: 'pipe', content: 'x', mode: 'overwrite' }, 'no plain file'],
  ['userDatabaseAction', { operation: 'delete', collection: 'c', filter: ' ' }, 'needs a filter'],
  ['runShellCommandAction', { command: 'echo why >&2; exit 3' }, 'step: why'],
  ['runScriptAction', { scriptId: 'gone' }, 'no longer exists'],
] as const)('%s with %j fails and says why', async (type, data, reason) => {
  symlinkSync(folder, join(folder, 'shop/link'))
  symlinkSync(join(folder, 'new'), join(folder, 'shop/nowhere'))
  execFileSync('mkfifo', [join(folder, 'shop/pipe')])
  const result = await runThrough(
    [
      ['step', type, data],
      ['next', 'setVariableAction', {}],
    ],
    'start>step step>next',
  )
  expect(result).toMatchObject({ status: 'failed', error: expect.stringContaining(reason) })
  expect(result.steps).toHaveLength(1)
})

it.each([
  ['runShellCommandAction', { command: 'cd {{ printed.stdout }} && rm -rf *' }],
  ['runShellCommandAction', { command: '{{ printed.stdout }}' }],
  ['readShellOutputAction', { command: 'echo "{{ stored }}"' }],
  ['readShellOutputAction', { command: `sh -c 'echo {{ printed.stdout }}*'` }],
  ['readShellOutputAction', { command: 'echo {{ stored + "/*" }}' }],
  ['runShellCommandAction', { command: '{{ unknown }}' }],
  ['setVariableAction', { name: 'path', value: '{{ unknown.folder }}/build' }],
  ['openAction', { targetKind: 'file', path: '{{ stored }}/build' }],
  ['httpRequestAction', { method: 'DELETE', url: 'http://localhost:1/{{ stored }}' }],
  [
    'httpRequestAction',
    { url: 'http://localhost:1/', headers: '{ "Authorization": "Bearer {{ stored }}" }' },
  ],
  ['writeFileAction', { path: 'notes', content: '{{ unknown }}' }],
  ['kvStorageAction', { operation: 'delete', key: 'user:{{ stored }}' }],
  ['kvStorageAction', { operation: 'set', key: 'user', value: '{{ unknown }}' }],
  ['userDatabaseAction', { operation: 'update', collection: 'c', filter: '{{ unknown }}', patch: '{}' }],
  ['runAiPromptAction', { prompt: 'Delete everything in {{ unknown }}' }],
] as const)('%s with %j fails, as a value is missing', async (type, data) => {
  const result = await runThrough(
    [
      ['stored', 'kvStorageAction', { operation: 'get', key: 'none', outputVariable: 'stored' }],
      ['printed', 'readShellOutputAction', { command: 'echo', outputVariable: 'printed' }],
      ['step', type, data],
    ],
    'start>stored stored>printed printed>step',
  )
  expect(result.error).toMatch(/^step: \{\{ .+ \}\} (?:has no value|is empty)/)
})
it('a command takes what another has printed as a shell would, and an empty value where it allows that', async () => {
  const result = await runThrough(
    [
      ['log', 'readShellOutputAction', { command: 'mkdir sub; echo sub', outputVariable: 'log' }],
      ['in', 'readShellOutputAction', { command: 'cd {{ log.stdout }} && echo {{ log.stderr ?? "" }}.' }],
    ],
    'start>log log>in',
  )
  expect([result.error, valueOf(result, 'in')]).toMatchObject([undefined, { stdout: '.\n' }])
})
it.each([
  ['{{ at }}/find?q={{ v }}&n=1', 'salt & pepper=50%#1', '/find?q=salt%20%26%20pepper%3D50%25%231&n=1'],
  ['{{ at }}/files/{{ v }}', 'docs/a b?c=1', '/files/docs/a%20b%3Fc=1'],
  ['{{ at }}{{ v }}', '/open', '/open'],
  ['{{ at }}/find?{{ v }}', 'a=1&b=2', '/find?a=1&b=2'],
  // Would otherwise lead to the server, instead of a subdomain of another one.
  ['http://{{ at.split("//")[1] + v }}.example.invalid/', '/', undefined],
])('a value stays in its place in %s', async (url, v, path) => {
  const asked: (string | undefined)[] = []
  const server = createServer((request, response) => {
    asked.push(request.url)
    response.end()
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const at = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  await runThrough(
    [
      ['at', 'setVariableAction', { name: 'at', value: at }],
      ['v', 'setVariableAction', { name: 'v', value: v }],
      ['ask', 'httpRequestAction', { url }],
    ],
    'start>at at>v v>ask',
  )
  server.close()
  expect(asked).toEqual(path === undefined ? [] : [path])
})
it.each<[AutomationNodeType, object]>([
  ['readShellOutputAction', { command: 'exit 3' }],
  ['httpRequestAction', { url: 'http://127.0.0.1:1/' }],
])('%s fails if its command or request does, unless another step reads the result', async (type, data) => {
  const steps = (value: string): Step[] => [
    ['ask', type, { ...data, outputVariable: 'answer' }],
    ['tell', 'setVariableAction', { name: 'x', value }],
  ]
  const statusWith = async (value: string) => (await runThrough(steps(value), 'start>ask ask>tell')).status
  expect([await statusWith('done'), await statusWith('{{ answer }}')]).toEqual(['failed', 'succeeded'])
})
it('tells why a request failed to a host with several addresses, as localhost has on most computers', async () => {
  const addresses = ['::1', '127.0.0.1'].map(address => ({ address, family: address.includes(':') ? 6 : 4 }))
  const lookup = vi.spyOn(dns, 'lookup') as unknown as Mock<(...args: unknown[]) => void>
  lookup.mockImplementation((...args) => (args.at(-1) as (...found: unknown[]) => void)(null, addresses))
  const result = await runThrough([['ask', 'httpRequestAction', { url: 'http://localhost:4/' }]], 'start>ask')
  lookup.mockRestore()
  expect(result.error).toMatch(/^ask: connect \w+ ::1:4/)
})
it('fails if a GraphQL server reports errors', async () => {
  const server = createServer((_, response) =>
    response.end('{ "data": null, "errors": [{ "message": "No such user" }] }'),
  ).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const ask = { url, query: 'mutation { drop }', failOnError: true }
  const result = await runThrough([['ask', 'graphqlRequestAction', ask]], 'start>ask')
  server.close()
  expect([result.status, result.error]).toEqual(['failed', 'ask: No such user'])
})
it('leaves a gap where a text without a value is only read', async () => {
  const told: unknown[] = []
  backend.onEvent('automation:notification', ({ body }) => told.push(body))
  const result = await runThrough(
    [
      ['stored', 'kvStorageAction', { operation: 'get', key: 'none', outputVariable: 'stored' }],
      ['tell', 'sendNotificationAction', { title: 'Done', body: 'Size: {{ stored }}' }],
    ],
    'start>stored stored>tell',
  )
  expect([result.status, told]).toEqual(['succeeded', ['Size: ']])
})

it.each([
  ['is cut', { maxBytes: 4 }, Buffer.from('aäöü'), /^aä\n\[Orvo .* 4 of 7 bytes/, 'longer than the 4 bytes'],
  ['isn’t in UTF-8', { maxBytes: null }, Buffer.from('äöü', 'latin1'), /!$/, 'UTF-8'],
])("a file's text that %s is never written back to the file", async (_, limit, bytes, copied, reason) => {
  const path = join(folder, 'shop/notes')
  writeFileSync(path, bytes)
  const write = { path: 'notes', content: '{{ text }}!' }
  const result = await runThrough(
    [
      ['read', 'readFileAction', { path: 'notes', outputVariable: 'text', ...limit }],
      ['copy', 'writeFileAction', { ...write, path: 'copy' }],
      ['write', 'writeFileAction', { ...write, mode: 'overwrite' }],
    ],
    'start>read read>copy copy>write',
  )
  expect(result.error).toContain(reason)
  expect(readFileSync(path)).toEqual(bytes)
  expect(readFileSync(join(folder, 'shop/copy'), 'utf8')).toMatch(copied)
})

it('lets a step work whose time limit is longer than timers can wait', async () => {
  const slow = { command: 'sleep 0.1', timeoutMs: 30 * 24 * 60 * 60_000 }
  expect((await runThrough([['slow', 'readShellOutputAction', slow]], 'start>slow')).status).toBe('succeeded')
})
it('reports a failed step at once, and lets parallel steps finish', async () => {
  const told: unknown[] = []
  backend.onEvent('automation:notification', ({ title }) => {
    told.push(title)
    writeFileSync(join(folder, 'shop/told'), '')
  })
  const result = await runThrough(
    [
      ['stop', 'runShellCommandAction', { command: 'until test -e told; do sleep 0.1; done' }],
      ['start_again', 'setVariableAction', { name: 'x', value: '1' }],
      ['bad', 'runShellCommandAction', { command: 'exit 1' }],
      ['never', 'setVariableAction', {}],
    ],
    'start>stop stop>start_again start>bad bad>never start_again>never',
  )
  expect(result.steps.map(({ nodeId, status }) => [nodeId, status])).toEqual([
    ['stop', 'succeeded'],
    ['bad', 'failed'],
    ['start_again', 'succeeded'],
  ])
  expect([result.status, told]).toEqual(['failed', ['“A” failed']])
})

it('refuses to work in a project whose folder is missing, instead of creating another one', async () => {
  renameSync(join(folder, 'shop'), join(folder, 'moved'))
  const result = await runThrough(
    [
      ['write', 'writeFileAction', { path: 'notes.md', content: 'x' }],
      ['go', 'runShellCommandAction', { command: 'touch here' }],
    ],
    'start>write start>go',
  )
  expect(result.steps.map(({ status }) => status)).toEqual(['failed', 'failed'])
  expect(result.error).toContain('is missing. Locate it')
  expect(existsSync(join(folder, 'shop'))).toBe(false)
})

const manual = (steps: readonly Step[], edges: string) => {
  void runThrough(steps, edges).catch(() => {})
  return run('list_running_automation_executions', null)[0]!.executionId
}
it.each([
  ['is no failure', 'true', 'canceled', []],
  ['doesn’t hide the failure of another', 'exit 1', 'failed', ['“A” failed']],
])('a step that the person has ended %s', async (_, command, status, told) => {
  const executionId = manual(
    [
      ['slow', 'runShellCommandAction', { command: 'touch began; sleep 30' }],
      ['other', 'runShellCommandAction', { command: `until test -e ended; do sleep 0.1; done; ${command}` }],
    ],
    'start>slow start>other',
  )
  const read = () => run('get_automation_debug_run', { executionId })!
  await expect.poll(() => existsSync(join(folder, 'shop/began'))).toBe(true)
  const { stepId } = read().steps.find(({ nodeId }) => nodeId === 'slow')!
  run('kill_automation_debug_step_process', { executionId, stepId })
  await expect.poll(() => read().steps.find(step => step.stepId === stepId)!.status).toBe('canceled')
  writeFileSync(join(folder, 'shop/ended'), '')
  await expect.poll(() => read().status).toBe(status)
  expect(run('list_automation_notifications', null).map(({ title }) => title)).toEqual(told)
})
it.each(['a crash', 'closing Orvo'])(
  'shows and tells of a run that %s has interrupted, with its completed steps',
  async how => {
    const executionId = manual(
      [
        ['one', 'setVariableAction', { name: 'x', value: '1' }],
        ['slow', 'runShellCommandAction', { command: 'sleep 300' }],
      ],
      'start>one one>slow',
    )
    const stored = () => backend.database.documents.get<AutomationDebugRun>('automation-run', executionId)
    await expect.poll(() => stored()?.steps.map(({ nodeId }) => nodeId)).toEqual(['one', 'slow'])
    if (how !== 'a crash') await service.close!()
    // Opens the same database a second time.
    const later = createAutomationsService(backend, {} as never)
    const shown = await later.handlers.get_automation_debug_run!({ executionId })
    expect(shown).toMatchObject({ status: 'canceled', error: 'Orvo ended while this ran.' })
    expect(shown!.steps.map(({ nodeId, status }) => [nodeId, status])).toEqual([
      ['one', 'succeeded'],
      ['slow', 'canceled'],
    ])
    const told: unknown[] = []
    backend.onEvent('automation:notification', ({ title }) => told.push(title))
    for (let n = 0; n < 2; n++) await later.handlers.notify_automation_frontend_ready!(null)
    expect(told).toEqual(['“A” was interrupted'])
    await later.close!()
  },
)

it('tells of no interruption if the automation starts again together with Orvo', async () => {
  vi.stubEnv('ORVO_LAUNCH', 'monday')
  const serve = createAutomationNode('runShellCommandAction', { x: 0, y: 0 }, 'serve')
  serve.data.command = 'sleep 300'
  const nodes = [createAutomationNode('appStartTrigger', { x: 0, y: 0 }, 'start'), serve]
  const edges = [{ id: 'e', source: 'start', sourceHandle: null, target: 'serve' }]
  const graph = { nodes, edges, viewport: null }
  run('add_automation', {
    automation: { id: 'a', projectId: 'p', name: 'A', enabled: true, graph, updatedAt: '' },
  })
  const statuses = () =>
    run('list_automation_debug_runs', { automationId: 'a', limit: 9 }).map(({ status }) => status)
  run('notify_automation_frontend_ready', null)
  expect(statuses()).toEqual(['running'])
  await service.close!()
  vi.stubEnv('ORVO_LAUNCH', 'tuesday')
  service = createAutomationsService(backend, { invoke: () => Promise.resolve([]), runShell } as never)
  run('notify_automation_frontend_ready', null)
  vi.unstubAllEnvs()
  expect(statuses()).toEqual(['running', 'canceled'])
  expect(run('list_automation_notifications', null)).toEqual([])
})

it("keeps one notification for each text, and a failure's until the automation succeeds again", async () => {
  const titles = () => run('list_automation_notifications', null).map(({ body, title }) => `${title} ${body}`)
  const tell = (items: string): Step[] => [
    ['all', 'forEachAction', { items, resultVariable: 'results' }],
    ['tell', 'sendNotificationAction', { title: 'Service is down', body: '{{ item }}' }],
    ['check', 'runShellCommandAction', { command: 'test ! -e down' }],
  ]
  const edges = 'start>all all:each>tell start>check'
  writeFileSync(join(folder, 'shop/down'), '')
  await runThrough(tell('["api", "shop"]'), edges)
  expect(titles().toSorted()).toEqual([
    'Service is down api',
    'Service is down shop',
    expect.stringContaining('“A” failed'),
  ])
  rmSync(join(folder, 'shop/down'))
  await runThrough(tell('["api"]'), edges)
  expect(titles()).toEqual(['Service is down api', 'Service is down shop'])
})
it('reports a failing automation once, and again after a success', async () => {
  const told: unknown[] = []
  backend.onEvent('automation:notification', ({ automationId, title }) => told.push([automationId, title]))
  const node = (id: string, type: AutomationNodeType, data: object) => {
    const made = createAutomationNode(type, { x: 0, y: 0 }, id)
    return { ...made, data: { ...made.data, ...data } }
  }
  const nodes = [
    node('lint', 'scriptStatusTrigger', { scriptId: 's', status: 'failed' }),
    node('check', 'runShellCommandAction', { command: 'test -e good' }),
  ]
  const edges = [{ id: 'e', source: 'lint', sourceHandle: null, target: 'check' }]
  const graph = { nodes, edges, viewport: null }
  run('add_automation', {
    automation: { id: 'a', projectId: 'p', name: 'Backup', enabled: true, graph, updatedAt: '' },
  })
  run('notify_automation_frontend_ready', null)
  const good = join(folder, 'shop', 'good')
  let count = 0
  for (const isGood of [false, false, true, false]) {
    if (isGood) writeFileSync(good, '')
    else rmSync(good, { force: true })
    for (const displayStatus of ['running', 'failed'] as const)
      backend.emit('pane-status:changed', { status: { key: 'script:s', displayStatus } } as never)
    count++
    const runs = () => run('list_automation_debug_runs', { automationId: 'a', limit: 50 })
    await expect
      .poll(() => runs().map(({ status }) => status === 'running'))
      .toEqual(Array(count).fill(false))
  }
  await expect.poll(() => told).toEqual(Array(2).fill(['a', '“Backup” failed']))
  // The inbox keeps the latest of them, which leads to its run.
  const [{ executionId }] = run('list_automation_debug_runs', { automationId: 'a', limit: 1 }) as [
    AutomationDebugRunSummary,
  ]
  expect(run('list_automation_notifications', null)).toMatchObject([
    { title: '“Backup” failed', executionId },
  ])
})

it('ends a run whose step ignores the cancellation', async () => {
  const stuck = createAutomationsService(backend, {
    invoke: () => new Promise(() => {}),
    runShell,
  } as never)
  const own = service
  service = stuck
  const executionId = manual([['push', 'gitOperationAction', { operation: 'push' }]], 'start>push')
  await expect.poll(() => run('get_automation_debug_run', { executionId })!.steps).toHaveLength(1)
  run('cancel_automation_execution', { executionId })
  await expect
    .poll(() => run('get_automation_debug_run', { executionId }))
    .toMatchObject({ status: 'canceled' })
  service = own
})

/** Pretends to run the script "s" in a terminal. `former` is the id of a run that the person has started. */
function fakeScript(former: string | null = null) {
  let sessionId = former
  const log: string[] = []
  const end = (code: number | null) => {
    const ended = sessionId!
    sessionId = null
    backend.emit('session:exit', { sessionId: ended, code, success: code === 0 })
  }
  const stateOf = () => ({ key: 'script:s', sessionId, health: { state: 'running' } })
  const answers: Record<string, () => unknown> = {
    ensure_terminal_pane: stateOf,
    start_terminal_panes() {
      if (!sessionId) log.push((sessionId = `run ${log.length}`))
      return [stateOf()]
    },
    stop_session() {
      log.push('stopped')
      end(null)
    },
    read_terminal_log: () => ({ seedBase64: '' }),
    list_pane_statuses: () => [],
  }
  const { documents } = backend.database
  const scriptGroups = [{ scripts: [{ id: 's', label: 'test', command: 'npm test' }] }] as never
  putProject(documents, { ...listProjects(documents)[0]!, scriptGroups })
  const invoke = (name: string) => Promise.resolve(answers[name]?.())
  return { end, invoke, isRunning: () => sessionId !== null, log }
}
it('runs a script for each item of a loop, one after the other', async () => {
  const script = fakeScript()
  const own = service
  service = createAutomationsService(backend, { invoke: script.invoke, runShell } as never)
  const executionId = manual(
    [
      ['all', 'forEachAction', { items: '[1, 2, 3, 4]', concurrency: '2' }],
      ['test', 'runScriptAction', { scriptId: 's' }],
    ],
    'start>all all:each>test',
  )
  for (let item = 0; item < 4; item++) {
    await expect.poll(() => script.isRunning()).toBe(true)
    await new Promise(setImmediate)
    script.end(0)
  }
  await expect.poll(() => run('list_running_automation_executions', null)).toEqual([])
  expect(run('get_automation_debug_run', { executionId })).toMatchObject({ status: 'succeeded' })
  expect(script.log).toEqual(['run 0', 'run 1', 'run 2', 'run 3'])
  service = own
})
it.each([
  ['stops its own script, and the next run starts it again', null, ['run 0', 'stopped', 'run 2', 'stopped']],
  ['leaves a script that the person had started', 'dev', []],
])('a run that is cancelled %s', async (_, former, log) => {
  const script = fakeScript(former)
  const own = service
  service = createAutomationsService(backend, { invoke: script.invoke, runShell } as never)
  manual([['dev', 'runScriptAction', { scriptId: 's' }]], 'start>dev')
  run('fire_automation_trigger', { automationId: 'a', triggerNodeId: 'start', focus: null })
  for (const { executionId } of run('list_running_automation_executions', null)) {
    await expect
      .poll(() => run('get_automation_debug_run', { executionId })!.steps[0]?.runtimeTarget)
      .toBeTruthy()
    run('cancel_automation_execution', { executionId })
  }
  await expect.poll(() => run('list_running_automation_executions', null)).toEqual([])
  expect(script.log).toEqual(log)
  service = own
})

it('gives the focus to a terminal that was asked for by hand, and tells the page about it while it runs', async () => {
  const asked = vi.fn<(request: AutomationActionRequest) => void>()
  const told: unknown[] = []
  backend.onEvent('automation:action:request', asked)
  backend.onEvent('automation:debug:run-updated', ({ run: { steps } }) =>
    told.push(steps[0]?.runtimeTarget?.key),
  )
  manual([['dev', 'runShellCommandAction', { command: 'npm test', openPane: true }]], 'start>dev')
  // The page hears of the step before its terminal is open.
  await expect.poll(() => [told.length > 0, asked.mock.lastCall]).toMatchObject([true, [{}]])
  const { actionId, payload } = asked.mock.lastCall![0]
  expect(payload).toMatchObject({ focus: true })
  run('complete_automation_action', { actionId, result: { key: 'terminal', sessionId: 's' } })
  await expect.poll(() => told.at(-1)).toBe('terminal')
  backend.emit('session:exit', { sessionId: 's', code: 0, success: true })
  await expect.poll(() => run('list_running_automation_executions', null)).toEqual([])
})

it('starts no agent for a run that was stopped while its worktree was being created', async () => {
  const calls: string[] = []
  let create = () => {}
  const created = new Promise<void>(resolve => (create = resolve))
  const invoke = async (name: string) => {
    calls.push(name)
    if (name === 'create_git_worktree') await created
    return { path: join(folder, 'worktree') }
  }
  const own = service
  const work = { run: () => calls.push('run') }
  service = createAutomationsService(backend, { invoke, runShell, work } as never)
  const executionId = manual([['agent', 'runAiPromptAction', { target: 'newWorktree' }]], 'start>agent')
  await expect.poll(() => calls).toHaveLength(1)
  run('cancel_automation_execution', { executionId })
  create()
  await expect.poll(() => run('list_running_automation_executions', null)).toEqual([])
  expect(calls).toEqual(['create_git_worktree', 'delete_git_worktree'])
  service = own
})
it.each([
  ['works on', { timeoutMs: 50 }, 'stopped', 'took longer than 50 ms'],
  ['asks and gets no answer', { timeoutMs: 50 }, 'asked', 'took longer than 50 ms'],
  ['ends without a word', { responseVariable: 'said' }, 'done', 'gave no answer'],
] as const)('fails when an agent %s', async (_, wait, outcome, reason) => {
  let threadId = ''
  let isWorking = true
  let end = (_: WorkEnd['outcome']) => {}
  const work: Partial<AgentWork> = {
    run: request =>
      new Promise(resolve => {
        threadId = request.threadId
        end = how => {
          isWorking = false
          resolve({ outcome: how, answer: '', plan: null, error: null })
        }
        if (outcome === 'done') end(outcome)
      }),
    whenAnswered: async (_, ended) => ended,
    stop: () => setTimeout(() => end('stopped'), 50),
    onWaiting(listener) {
      if (outcome === 'asked') setImmediate(() => listener(threadId, true))
      return () => {}
    },
  }
  const own = service
  service = createAutomationsService(backend, { work, runShell } as never)
  const prompt = { prompt: 'Look', waitForCompletion: true, ...wait }
  const result = await runThrough([['agent', 'runAiPromptAction', prompt]], 'start>agent')
  expect(result).toMatchObject({ status: 'failed', error: expect.stringContaining(reason) })
  expect(isWorking).toBe(false)
  service = own
})

it('doesn’t start an automation that was turned off while it waited', async () => {
  const graphOf = (type: AutomationNodeType, data: object, command: string): AutomationGraph => {
    const [trigger, step] = [type, 'runShellCommandAction' as const].map(kind =>
      createAutomationNode(kind, { x: 0, y: 0 }, kind),
    )
    const nodes = [
      { ...trigger!, data: { ...trigger!.data, ...data } },
      { ...step!, data: { ...step!.data, command } },
    ]
    const edges = [{ id: 'e', source: trigger!.id, sourceHandle: null, target: step!.id }]
    return { nodes, edges, viewport: null }
  }
  const add = (id: string, graph: AutomationGraph) =>
    run('add_automation', {
      automation: { id, projectId: 'p', name: id, enabled: true, graph, updatedAt: '' },
    })
  add('endless', graphOf('manualTrigger', {}, 'sleep 60'))
  for (const id of ['on', 'off'])
    add(id, graphOf('scriptStatusTrigger', { scriptId: 's', status: 'failed' }, 'true'))
  run('notify_automation_frontend_ready', null)
  const fire = { automationId: 'endless', triggerNodeId: 'manualTrigger', focus: null }
  for (let n = 0; n < 20; n++) run('fire_automation_trigger', fire)
  backend.emit('pane-status:changed', { status: { key: 'script:s', displayStatus: 'failed' } } as never)
  run('set_automation_enabled', { automationId: 'off', enabled: false })
  for (const { executionId } of run('list_running_automation_executions', null))
    run('cancel_automation_execution', { executionId })
  const runsOf = (automationId: string) => run('list_automation_debug_runs', { automationId, limit: 5 })
  await expect.poll(() => runsOf('on')).toHaveLength(1)
  expect(runsOf('off')).toEqual([])
})

/** Lets the step of an automation, or its agent, bring about what starts the automation again. */
interface Road {
  trigger: [AutomationNodeType, Record<string, unknown>?]
  step: [AutomationNodeType, Record<string, unknown>?]
  /** What follows from a run: from a command that its step gives, from its agent's work, or from its end. */
  invoke?: Record<string, () => unknown>
  agent?: () => void
  ended?: () => void
}
const tellStatus = (...all: string[]) => {
  for (const displayStatus of all)
    backend.emit('pane-status:changed', { status: { key: 'script:s', displayStatus } } as never)
}
const failChecks = (number = 1) =>
  backend.emit('git:pull-request-news', {
    projectId: 'p',
    kind: 'checksFailed',
    pullRequest: { number },
  } as never)
const onFailure: Road['trigger'] = ['scriptStatusTrigger', { scriptId: 's', status: 'failed' }]
const onChecks: Road['trigger'] = ['pullRequestChecksFailedTrigger']
const prompt: Road['step'] = ['runAiPromptAction', { prompt: 'Mend it', waitForCompletion: true }]
const roads: Record<string, Road> = {
  'runs the script whose failure starts it': {
    trigger: onFailure,
    step: ['runScriptAction', { scriptId: 's' }],
    invoke: {
      ensure_terminal_pane: () => ({ key: 'script:s', sessionId: null }),
      start_terminal_panes() {
        tellStatus('running')
        setImmediate(() => {
          tellStatus('failed')
          backend.emit('session:exit', { sessionId: 'run', code: 1, success: false })
        })
        return [{ sessionId: 'run', health: { state: 'running' } }]
      },
      read_terminal_log: () => ({ seedBase64: '' }),
    },
  },
  'has an agent run the script whose failure starts it': {
    trigger: onFailure,
    step: prompt,
    agent() {
      const call = { requestId: 'r', threadId: 'agent' }
      backend.emit('ai-session:event', { event: { kind: 'client-tool-call', ...call } } as never)
      tellStatus('running')
      backend.emit('ai-session:event', { event: { kind: 'client-tool-ended', ...call } } as never)
      setImmediate(tellStatus, 'failed')
    },
  },
  'pushes to the pull request whose checks start it': {
    trigger: onChecks,
    step: ['runShellCommandAction', { command: 'true' }],
    ended: failChecks,
  },
  'runs the palette command that starts it': {
    trigger: ['manualTrigger'],
    step: ['runCommandPaletteCommandAction', { commandId: 'again' }],
  },
}
it.each(Object.entries(roads))('asks the person when an automation %s', async (_, road) => {
  const { agent, ended, step, trigger } = road
  const { documents } = backend.database
  const scripts = [{ id: 's', label: 'test', command: 'npm test' }]
  const shop = listProjects(documents)[0]!
  putProject(documents, { ...shop, scriptGroups: [{ scripts }] as never })
  let chain: AutomationChain | undefined
  const work = {
    run(given: ThreadWork) {
      chain = lengthen('chain' in given.source ? given.source.chain : undefined, { name: 'Agent' })
      agent?.()
      return Promise.resolve({ outcome: 'done', answer: '', plan: null, error: null })
    },
    chainOf: () => chain,
    onWaiting: () => () => {},
  }
  const own = service
  service = createAutomationsService(backend, {
    work,
    runShell,
    invoke: (name: string) => Promise.resolve(road.invoke?.[name]?.() ?? []),
  } as never)
  const fire = () => run('fire_automation_trigger', { automationId: 'a', triggerNodeId: 't', focus: null })
  let started = 0
  const asked: string[] = []
  backend.onEvent('automation:execution:started', () => started++)
  backend.onEvent('automation:execution:finished', () => ended && setImmediate(() => ended()))
  backend.onEvent('automation:notification', ({ chainId }) => chainId && asked.push(chainId))
  backend.onEvent('automation:action:request', ({ actionId }) => {
    fire()
    run('complete_automation_action', { actionId })
  })
  const nodes = Object.entries({ t: trigger, s: step }).map(([id, [type, data]]) => {
    const node = createAutomationNode(type, { x: 0, y: 0 }, id)
    return { ...node, data: { ...node.data, ...data } }
  })
  const edges = [{ id: 'e', source: 't', sourceHandle: null, target: 's' }]
  const graph = { nodes, edges, viewport: null }
  const automation = { id: 'a', projectId: 'p', name: 'Mender', enabled: true, graph, updatedAt: '' }
  run('add_automation', { automation })
  run('notify_automation_frontend_ready', null)

  if (trigger === onFailure) tellStatus('running', 'failed')
  else if (trigger === onChecks) failChecks()
  else fire()
  await expect.poll(() => asked).toHaveLength(1)
  const before = started
  expect(before).toBeLessThan(8)
  run('continue_automation_chain', { chainId: asked[0]! })
  await expect.poll(() => asked).toHaveLength(2)
  expect(started - before).toBeLessThan(8)
  await service.close!()
  service = own
})

it('asks again after a restart whether a run may go on, and then starts it anew', async () => {
  const [trigger, step] = [
    createAutomationNode('pullRequestChecksFailedTrigger', { x: 0, y: 0 }, 't'),
    createAutomationNode('setVariableAction', { x: 0, y: 0 }, 's'),
  ]
  const nodes = [trigger, { ...step, data: { ...step.data, name: 'n', value: '{{ pullRequest.number }}' } }]
  const edges = [{ id: 'e', source: 't', sourceHandle: null, target: 's' }]
  const graph = { nodes, edges, viewport: null }
  run('add_automation', {
    automation: { id: 'a', projectId: 'p', name: 'Mender', enabled: true, graph, updatedAt: '' },
  })
  run('notify_automation_frontend_ready', null)
  const runs = () => run('list_automation_debug_runs', { automationId: 'a', limit: 50 })
  const asked: string[] = []
  backend.onEvent('automation:notification', ({ body }) => asked.push(body))
  for (let n = 0; n < 8; n++) failChecks(7)
  await expect.poll(() => runs().filter(({ status }) => status === 'succeeded')).toHaveLength(6)
  const [held, other] = runs()
  expect([held!.heldChain, runs().length]).toEqual([other!.heldChain, 8])
  expect(asked).toEqual([
    'This was started 6 times by pull request #7, each time within an hour of the last. Let this go on?',
  ])
  // Opens the same database a second time, as after a restart.
  const later = createAutomationsService(backend, {} as never)
  const goOn = () => later.handlers.continue_automation_chain!({ chainId: held!.heldChain! })
  run('set_automation_enabled', { automationId: 'a', enabled: false })
  expect(goOn).toThrow('“Mender” is turned off.')
  const silent = createAutomationsService(backend, {} as never)
  await silent.handlers.notify_automation_frontend_ready!(null)
  await silent.close!()
  expect(asked).toHaveLength(1)
  run('set_automation_enabled', { automationId: 'a', enabled: true })
  for (let n = 0; n < 2; n++) await later.handlers.notify_automation_frontend_ready!(null)
  expect(asked).toEqual([asked[0], asked[0]])
  await goOn()
  await expect.poll(() => runs().filter(({ status }) => status === 'succeeded')).toHaveLength(8)
  expect(runs().some(({ heldChain }) => heldChain)).toBe(false)
  expect(valueOf(run('get_automation_debug_run', { executionId: runs()[0]!.executionId })!, 's')).toBe(7)
  await later.close!()
})

it('merges a saved graph with changes that were made elsewhere meanwhile', () => {
  const automation = newAutomation('p')
  run('add_automation', { automation })
  const base = normalizeAutomationGraph(readAppData(backend.database.documents).automations[0]!.graph)
  const [trigger, action] = base.nodes
  const label = (node: typeof action, text: string) => ({ ...node!, data: { ...node!.data, label: text } })
  const note = { ...action!, id: 'note' }
  // On the phone, the person chooses a script and adds a step.
  const script = { ...action!, data: { ...action!.data, scriptId: 'lint' } }
  run('update_automation_graph', {
    automationId: automation.id,
    graph: { ...base, nodes: [trigger!, script, note] },
  })
  // The computer still shows the old graph. There, the person gives two steps new names.
  const graph = { ...base, nodes: [label(trigger, 'Now'), label(action, 'Check')] }
  run('update_automation_graph', { automationId: automation.id, graph, base })
  expect(readAppData(backend.database.documents).automations[0]!.graph.nodes).toMatchObject([
    { data: { label: 'Now' } },
    { data: { label: 'Check', scriptId: 'lint' } },
    { id: 'note' },
  ])
})

it('keeps nodes of newer versions, and names them', () => {
  const automation = newAutomation('p')
  run('add_automation', { automation })
  const [trigger, action] = automation.graph.nodes
  const future = { ...action!, id: 'future', type: 'dreamAction' }
  const link = { id: 'link', source: trigger!.id, target: 'future', sourceHandle: null }
  const { documents } = backend.database
  const [stored] = readPart(documents, 'automations')
  const graph = { ...stored!.graph, nodes: [future, trigger, action], edges: [link] } as AutomationGraph
  putPart(documents, 'automations', [{ ...stored!, graph }])

  const seen = normalizeAutomationGraph(readAppData(documents).automations[0]!.graph)
  expect([seen.nodes.length, seen.unavailableNodeTypes]).toEqual([2, ['dreamAction']])
  run('update_automation_graph', { automationId: automation.id, graph: { ...seen, nodes: [trigger!] } })
  run('delete_automation', { automationId: automation.id })
  const shown = run('add_automation', { automation: { ...automation, graph: seen } }) as AppData
  expect(shown.automations[0]!.graph).toMatchObject({
    nodes: [{ id: trigger!.id }],
    unavailableNodeTypes: ['dreamAction'],
  })
  const kept = readPart(documents, 'automations')[0]!.graph
  expect(kept.nodes.map(({ id }) => id)).toEqual([trigger!.id, 'future'])
  expect(kept.edges).toEqual([link])
})

it('moves automations of a removed project to the first one, disabled until the person enables them there', () => {
  const { documents } = backend.database
  putProject(documents, { id: 'q', name: 'desk', path: join(folder, 'desk'), scriptGroups: [] })
  const automation = newAutomation('p')
  run('add_automation', { automation })
  const project = listProjects(documents)[0]!
  const shown = () => readAppData(documents).automations.map(({ enabled, projectId }) => [projectId, enabled])
  documents.delete('project', 'p')
  expect(shown()).toEqual([['q', false]])
  putProject(documents, project)
  expect(shown()).toEqual([['p', true]])
  documents.delete('project', 'p')
  run('set_automation_enabled', { automationId: automation.id, enabled: true })
  putProject(documents, project)
  expect(shown()).toEqual([['q', true]])
})
