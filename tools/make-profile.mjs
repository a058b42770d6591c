// Creates a profile like one after months of use, for measurements: `node tools/make-profile.mjs FOLDER [TIMES]`. One time means
// 15 projects, 300 threads, 500 tasks and 30 panes.
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { cpSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import Sqlite from 'better-sqlite3'
import { startBackend } from './bench/ai-threads.mjs'

const WORDS = [
  'build',
  'test',
  'deploy',
  'watch',
  'lint',
  'release',
  'bundle',
  'cache',
  'queue',
  'cart',
  'search',
]
const name = n => `${WORDS[n % 11]} ${WORDS[(n * 7 + 3) % 11]} ${WORDS[(n >> 3) % 11]} ${n}`
const HOUR = 3_600_000

function git(cwd, home, ...args) {
  return execFileSync('git', args, { cwd, env: { ...process.env, HOME: home }, maxBuffer: 1 << 28 })
}

/** Creates a repository with 20,000 files and 5,000 commits. */
function makeLargeRepository(path, home) {
  mkdirSync(path, { recursive: true })
  git(path, home, 'init', '-q', '-b', 'main')
  const file = n => `package-${n % 200}/src/part-${n}.ts`
  const put = (n, text) => `M 100644 inline ${file(n)}\ndata ${text.length}\n${text}\n`
  let stream = 'reset refs/heads/main\n'
  for (let commit = 0; commit < 5000; commit++) {
    const message = name(commit)
    const when = 1_700_000_000 + commit * 600
    stream += `commit refs/heads/main\ncommitter Ada <ada@example.org> ${when} +0000\ndata ${message.length}\n${message}\n`
    if (commit) stream += put(commit * 3, `export const a = ${commit}\n`)
    else for (let n = 0; n < 20_000; n++) stream += put(n, `export const a = ${n}\n`)
  }
  const env = { ...process.env, HOME: home }
  execFileSync('git', ['fast-import', '--quiet'], { cwd: path, env, input: stream })
  git(path, home, 'reset', '-q', '--hard')
}

function makeProjects(home, times) {
  mkdirSync(home, { recursive: true })
  writeFileSync(join(home, '.gitconfig'), '[user]\nname=Ada\nemail=ada@example.org\n[gc]\nauto=0\n')
  makeLargeRepository(join(home, 'large'), home)
  const paths = [join(home, 'large')]
  const manifest = count =>
    JSON.stringify({
      scripts: Object.fromEntries(
        Array.from({ length: count }, (_, n) => [name(n).replaceAll(' ', ':'), 'true']),
      ),
    })
  for (const [kind, count] of [
    ['many', 300 * times],
    ['few', 6],
  ]) {
    const model = join(home, kind)
    mkdirSync(join(model, 'src'), { recursive: true })
    writeFileSync(join(model, 'package.json'), manifest(count))
    writeFileSync(join(model, 'src', 'main.ts'), 'export {}\n')
    for (const args of ['init -q -b main', 'add .', 'commit -qm first']) git(model, home, ...args.split(' '))
  }
  for (let n = 1; n < 15 * times; n++) {
    const path = join(home, `project-${String(n).padStart(3, '0')}`)
    cpSync(join(home, n <= 5 ? 'many' : 'few'), path, { recursive: true })
    paths.push(path)
  }
  return paths
}

/** Lets the backend create one record of each kind, which are then copied. */
async function makeModels(data, home, paths) {
  const backend = startBackend(data, { HOME: home })
  try {
    for (const path of paths) {
      await backend.invoke('trust_git_repository', { cwd: path })
      await backend.invoke('add_project', { path })
    }
    const { data: known, settings } = await backend.invoke('get_app_state', null)
    for (const { id } of known.projects) await backend.invoke('scan_project', { projectId: id })
    await backend.invoke('save_settings', { settings: { ...settings, defaultAiProvider: 'scripted' } })
    const spec = { agentId: 'scripted', cwd: paths[1], projectRootPath: paths[1], threadId: 'model' }
    await backend.invoke('ensure_ai_session_view', {
      spec: { ...spec, label: 'Model', permissionMode: 'fullAccess' },
    })
    await backend.invoke('set_ai_session_interest', { threadIds: ['model'], resyncThreadIds: [] })
    for (const prompt of ['edit NOTES.md a line', 'prose 4 2000', 'tools 6', 'say all is well here']) {
      const done = new Promise(resolve =>
        backend.listeners.add(({ event, payload }) => {
          if (event === 'ai-session:event' && payload.event.kind === 'done') resolve()
        }),
      )
      await backend.invoke('send_ai_session_prompt', { threadId: 'model', request: { prompt } })
      await done
    }
    const draft = { title: 'Model', body: 'Some words.\n\n- one\n- two\n', status: null, size: null }
    const task = await backend.invoke('create_task', { projectId: known.projects[0].id, draft })
    await backend.invoke('add_task_comment', { taskId: task.id, body: 'A comment', attachments: [] })
  } finally {
    await backend.end()
  }
}

function copyThreads(sql, projects, times) {
  const thread = sql.prepare("SELECT * FROM ai_thread WHERE id = 'model'").get()
  const [fields, details] = [thread.fields, thread.details].map(text => JSON.parse(text))
  const summary = JSON.parse(sql.prepare("SELECT body FROM ai_summary WHERE thread = 'model'").pluck().get())
  const turns = sql.prepare("SELECT body FROM ai_turn WHERE thread = 'model' ORDER BY n").pluck().all()
  const putThread = sql.prepare('INSERT INTO ai_thread (id, fields, details) VALUES (?, ?, ?)')
  const putSummary = sql.prepare('INSERT INTO ai_summary (thread, body) VALUES (?, ?)')
  const putTurn = sql.prepare('INSERT INTO ai_turn (thread, n, body) VALUES (?, ?, ?)')
  for (let n = 0; n < 300 * times; n++) {
    const threadId = `thread-${n}`
    const { path } = projects[n % projects.length]
    const place = { threadId, cwd: path, projectRootPath: path }
    const at = Date.now() - n * HOUR
    const title = name(n)
    // Every 150th thread is long, but none that is visible after the start.
    const count = n % 150 === 5 ? 2000 : turns.length
    const named = { firstPrompt: title, generatedTitle: title }
    const iso = new Date(at).toISOString()
    putThread.run(
      threadId,
      JSON.stringify({ ...fields, ...place, label: title }),
      JSON.stringify({ ...details, ...named, createdAtMs: at, updatedAtMs: at }),
    )
    putSummary.run(
      threadId,
      JSON.stringify({
        ...summary,
        ...place,
        ...named,
        title,
        turnCount: count,
        createdAt: iso,
        updatedAt: iso,
        archived: n % 3 === 2,
        runtimeSessionKey: null,
        unreadBadge: null,
      }),
    )
    for (let turn = 0; turn < count; turn++)
      putTurn.run(
        threadId,
        turn,
        turns[turn % turns.length].replace(/"id":"[^"]+"/, `"id":"turn-${n}-${turn}"`),
      )
  }
}

function copyTasks(sql, projects, times) {
  const task = JSON.parse(sql.prepare('SELECT body FROM task').pluck().get())
  const comment = JSON.parse(sql.prepare("SELECT body FROM task_part WHERE kind = 'entry'").pluck().get())
  const putTask = sql.prepare('INSERT INTO task (id, project, number, body) VALUES (?, ?, ?, ?)')
  const putPart = sql.prepare("INSERT INTO task_part (id, kind, task, body) VALUES (?, 'entry', ?, ?)")
  const boards = projects.slice(0, 2 * times)
  for (let n = 0; n < 500 * times; n++) {
    const { id: projectId } = boards[n % boards.length]
    const id = `task-${n}`
    const number = 2 + Math.floor(n / boards.length)
    const isDone = n % 4 === 3
    const record = { ...task, id, projectId, number, title: name(n), rank: n + 1 }
    const status = isDone ? { status: 'done', closedAt: Date.now() } : { status: 'backlog' }
    putTask.run(id, projectId, number, JSON.stringify({ ...record, ...status }))
    for (let part = 0; part < 4; part++)
      putPart.run(
        `entry-${n}-${part}`,
        id,
        JSON.stringify({ ...comment, id: `entry-${n}-${part}`, taskId: id }),
      )
  }
  for (const { id } of boards)
    sql.prepare('INSERT OR REPLACE INTO task_number (project, last) VALUES (?, ?)').run(id, 1000)
  return boards
}

function makeAutomations(put, projects, times) {
  const automations = []
  for (let n = 0; n < 6 * times; n++) {
    const id = `automation-${n}`
    const steps = Array.from({ length: 12 }, (_, step) => ({
      id: `step-${step}`,
      type: 'runShellCommandAction',
      position: { x: 360 + step * 260, y: 120 },
      data: { label: `Step ${step}`, command: `echo ${step}` },
    }))
    const trigger = {
      id: 'start',
      type: 'manualTrigger',
      position: { x: 80, y: 120 },
      data: { label: 'Start' },
    }
    const nodes = [trigger, ...steps]
    const edges = steps.map((step, at) => ({ id: `edge-${at}`, source: nodes[at].id, target: step.id }))
    const automation = {
      id,
      projectId: projects[n % projects.length].id,
      name: name(n),
      enabled: true,
      graph: { nodes, edges, viewport: { x: 0, y: 0, zoom: 1 } },
      updatedAt: new Date().toISOString(),
    }
    put('automation', id, { ...automation, order: n + 1 })
    automations.push(automation)
    const runs = Array.from({ length: 50 }, (_, run) => {
      const startedAtMs = Date.now() - run * HOUR
      const times = { startedAtMs, finishedAtMs: startedAtMs + 900 }
      const record = { executionId: `run-${n}-${run}`, automationId: id, triggerNodeId: 'start', ...times }
      return { ...record, status: 'succeeded', error: null }
    })
    const value = text => ({ value: text, truncated: false })
    for (const run of runs) {
      const ran = steps.map(({ id: nodeId, type, data }, at) => ({
        stepId: `ran-${at}`,
        nodeId,
        nodeType: type,
        label: data.label,
        status: 'succeeded',
        inputs: value('x'.repeat(200)),
        output: value('x'.repeat(400)),
        variablesBefore: value({}),
        variablesAfter: value({}),
        variableChanges: value({}),
        startedAtMs: run.startedAtMs,
        finishedAtMs: run.finishedAtMs,
        durationMs: 50,
      }))
      put('automation-run', run.executionId, { ...run, steps: ran })
    }
    put(
      'automation-runs',
      id,
      runs.map(run => ({ ...run, stepCount: 12 })),
    )
  }
  return automations
}

const shellOf = (project, instanceId) => ({
  kind: 'shell',
  scope: 'project',
  projectId: project.id,
  groupId: null,
  label: project.name,
  cwd: project.path,
  instanceId,
})

/** Creates tabs with four panes, mostly ended terminals, and terminals of closed tabs. */
function makeTabs(put, data, { projects, boards, automations }, times) {
  const scripts = projects.flatMap(project =>
    project.scriptGroups.flatMap(group => group.scripts.slice(0, 3).map(script => ({ project, script }))),
  )
  const terminals = new Map()
  const kinds = [
    n => {
      const { project, script } = scripts[n % scripts.length]
      const binding = { kind: 'script', scriptId: script.id }
      terminals.set(`script:${script.id}`, { binding, cwd: project.path })
      return [binding, `script:${script.id}`]
    },
    n => {
      const project = projects[n % projects.length]
      const key = `shell:project:${project.id}:instance:shell-${n}`
      terminals.set(key, { binding: shellOf(project, `shell-${n}`), cwd: project.path })
      return [shellOf(project, `shell-${n}`), key]
    },
    n => {
      const { path } = projects[n % projects.length]
      const place = { cwd: path, projectRootPath: path, target: 'local' }
      return [{ kind: 'ai', provider: 'scripted', label: name(n), threadId: `thread-${n}`, ...place }]
    },
    n => {
      const { id, path } = projects[n % projects.length]
      return [{ kind: 'gitCommit', projectId: id, cwd: path, label: 'Changes' }]
    },
    n => [{ kind: 'taskBoard', projectId: boards[n % boards.length].id, label: 'Tasks' }],
    n => {
      const { id, projectId, name: label } = automations[n % automations.length]
      return [{ kind: 'automation', automationId: id, projectId, label }]
    },
  ]
  const order = [0, 1, 2, 1, 0, 3, 4, 1, 5, 2]
  const tabs = Array.from({ length: 8 * times }, (_, tab) => {
    let root = null
    for (let at = 0; at < (tab % 4 ? 4 : 3); at++) {
      const n = tab * 4 + at
      const [binding, key] = kinds[order[n % order.length]](n)
      const id = `terminal-${n}`
      const scriptId = binding.kind === 'script' ? binding.scriptId : null
      const leaf = {
        kind: 'terminal',
        id,
        binding,
        scriptId,
        titleOverride: null,
        envBindings: null,
        pinnedEnvId: null,
      }
      if (key) put('terminal-pane', id, { paneId: id, key })
      const direction = at % 2 ? 'horizontal' : 'vertical'
      root = root
        ? { kind: 'split', id: `split-${n}`, direction, ratio: 0.5, first: root, second: leaf }
        : leaf
    }
    const record = {
      id: `tab-${tab}`,
      kind: 'workspace',
      name: name(tab),
      root,
      dirty: false,
      readOnly: false,
    }
    return { ...record, activeEnvByProject: null, templateEdit: null, spaceProjectId: null }
  })
  for (let n = 0; terminals.size < 25 * times; n++) {
    const project = projects[n % projects.length]
    const key = `shell:project:${project.id}:instance:closed-${n}`
    terminals.set(key, { binding: shellOf(project, `closed-${n}`), cwd: project.path })
  }
  let output = ''
  for (let n = 0; output.length < 2_000_000; n++)
    output += `\u001b[32m[${n}]\u001b[0m compiled src/module-${n % 997}.ts in ${n % 90} ms, no problems found\r\n`
  mkdirSync(join(data, 'terminals'), { recursive: true, mode: 0o700 })
  for (const [key, { binding, cwd }] of terminals) {
    put('terminal', key, {
      key,
      binding,
      cwd,
      status: 'exited',
      exitCode: 0,
      lastExitSuccess: true,
      epoch: 1,
    })
    const file = `${createHash('sha1').update(key).digest('hex')}.1`
    writeFileSync(join(data, 'terminals', file), output, { mode: 0o600 })
  }
  put('ui', 'workspace', { tabs, activeTabId: 'tab-0' })
}

/** `folder`: home folder with which the measurements start the application. */
export async function makeProfile(folder, times) {
  const data = join(folder, 'profile', 'data')
  const paths = makeProjects(folder, times)
  await makeModels(data, folder, paths)
  const sql = new Sqlite(join(data, 'orvo.db'))
  const projects = sql
    .prepare("SELECT body FROM doc WHERE kind = 'project'")
    .pluck()
    .all()
    .map(text => JSON.parse(text))
    .toSorted((a, b) => a.order - b.order)
  const statement = sql.prepare('INSERT OR REPLACE INTO doc (kind, id, body) VALUES (?, ?, ?)')
  const put = (kind, id, body) => statement.run(kind, id, JSON.stringify(body))
  sql.transaction(() => {
    copyThreads(sql, projects, times)
    const boards = copyTasks(sql, projects, times)
    const automations = makeAutomations(put, projects, times)
    makeTabs(put, data, { projects, boards, automations }, times)
  })()
  sql.close()
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href)
  await makeProfile(process.argv[2], Number(process.argv[3] ?? 1))
