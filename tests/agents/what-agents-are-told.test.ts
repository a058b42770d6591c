/*
 * Starts a backend with a scripted agent that records each prompt it gets, and compares those
 * records with what the person has set up or sent. Each test gets its own folder, repository and
 * settings, so the record begins empty. The tests start agents in different ways and then look at
 * when instructions, skills, earlier prompts and stopped commands are told, and that they aren't
 * told twice.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { toRealPath } from '@system/places.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { BackendClient } from '../support/backend-client.ts'
import { removeFolder } from '../support/remove-folder.ts'
import { reviewer } from '../support/reviewer.ts'
import { startAgentBackend, textOfTurn, ThreadClient } from '../support/thread-client.ts'

// The person's instructions for all agents have to reach each agent, whether a page, a task or an automation has started it.

let folder: string
let project: string
let backend: BackendClient
let projectId: string
const git = (...args: string[]) => execFileSync('git', args, { cwd: project })

beforeEach(async () => {
  // The temporary folder can be behind a symbolic link, so its real path is taken before other
  // paths are built from it.
  folder = toRealPath(mkdtempSync(join(tmpdir(), 'orvo-told-')))
  project = join(folder, 'project')
  mkdirSync(project)
  git('init', '-q', '-b', 'main')
  writeFileSync(join(project, 'price.js'), 'const price = 1\n')
  git('add', '.')
  // The author is given for this one command, so the commit works without any git configuration.
  git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.org', 'commit', '-qm', 'First prices')
  // This change stays uncommitted. It is the diff that the reviewer's prompt has to contain.
  writeFileSync(join(project, 'price.js'), 'const price = 2\n')
  backend = await startAgentBackend(join(folder, 'data'), {
    HOME: folder,
    ORVO_SCRIPTED_RECORD: join(folder, 'record'),
  })
  // The current settings are read first and spread into the new ones, so the fields that aren't
  // named here keep their values.
  const settings = (await backend.invoke('get_settings', null)) as AppSettings
  await backend.invoke('save_settings', {
    settings: {
      ...settings,
      defaultAiProvider: 'scripted',
      defaultAiModel: 'large',
      aiSystemPrompt: 'Never touch the migrations.',
    },
  })
  const { projects } = await backend.invoke('add_project', { path: project })
  projectId = projects[0]!.id
  await backend.invoke('trust_git_repository', { cwd: project })
  const skill = {
    name: 'deploy',
    description: 'How to deploy',
    body: 'Call Ada.',
    scope: { kind: 'global' },
  } as const
  await backend.invoke('save_skill', skill)
})
afterEach(async () => {
  await backend.end('SIGKILL')
  await removeFolder(folder)
})

interface Told {
  model: string
  texts: string[]
}
/**
 * The file is read again at each call and throws as long as it doesn't exist, which expect.poll
 * treats as a reason to try again. The empty piece after the last line break is dropped, as it
 * can't be parsed.
 */
const told = (): Told[] =>
  readFileSync(join(folder, 'record'), 'utf8')
    .split('\n')
    .filter(Boolean)
    .map(line => JSON.parse(line) as Told)

test.each<[string, () => Promise<unknown>, string[]]>([
  [
    'a thread',
    async () => (await ThreadClient.open(backend, { cwd: project, model: 'large' })).send('say Hi'),
    ['deploy'],
  ],
  [
    'a reviewer that may run no commands',
    async () => {
      // Without commands, this agent can't ask git for anything. The commit's title and the diff
      // therefore have to be in its prompt.
      const tools = { ...reviewer.tools, edit: 'off', execute: 'off' } as const
      const { id } = await backend.invoke('save_agent_definition', { definition: { ...reviewer, tools } })
      await (await ThreadClient.open(backend, { cwd: project, agentDefinitionId: id })).send('say Hi')
    },
    ['First prices', '-const price = 1\n+const price = 2'],
  ],
  [
    'a step of a task',
    async () => {
      const draft = {
        title: 'Raise the price',
        body: '',
        status: null,
        size: 's',
        parentId: null,
        attachments: [],
      }
      const { id: taskId } = await backend.invoke('create_task', { projectId, draft })
      const place = { status: 'todo', beforeTaskId: null, afterTaskId: null }
      await backend.invoke('move_task', { taskId, ...place })
    },
    ['deploy', 'Raise the price'],
  ],
])("%s gets the person's instructions and skills for all agents", async (_, start, more) => {
  await start()
  await expect.poll(told).not.toHaveLength(0)
  // Only the first prompt counts here, because the instructions have to be there from the
  // beginning.
  const [{ model, texts }] = told() as [Told]
  expect(model).toBe('large')
  for (const part of ['Never touch the migrations.', ...more]) expect(texts.join('\n')).toContain(part)
})

test.each(['Stop', 'Steer now'] as const)(
  'a prompt that had not reached the agent at the press of "%s" comes with the next one',
  async how => {
    const thread = await ThreadClient.open(backend, { cwd: project })
    await thread.send('say Hi')
    await thread.idle()
    const prices = {
      kind: 'file',
      name: 'prices.csv',
      mimeType: 'text/csv',
      size: 2,
      path: null,
      dataBase64: 'MTA=',
    } as const
    // The sending isn't awaited yet, so the stop or the next prompt comes while this one is still
    // on its way.
    const sent = thread.send('say Raise the price', { attachments: [prices] })
    if (how === 'Stop') {
      await backend.invoke('stop_ai_session_thread', { threadId: thread.threadId })
      await thread.idle()
    }
    // After a stop, the next prompt is sent normally. In the other case it interrupts by itself,
    // and nothing is stopped before.
    await thread.send('say In euros', how === 'Stop' ? {} : { queuePolicy: 'interrupt' })
    await sent
    await thread.until(view => textOfTurn(view) === 'In euros')
    const texts = told().flatMap(({ texts }) => texts)
    expect(texts.join('\n')).toContain('Raise the price')
    expect(texts.join('\n')).toContain('prices.csv')
    // The first prompt had reached the agent, so it must not be told again along with the lost
    // one.
    expect(texts.filter(text => text.includes('Hi'))).toHaveLength(1)
  },
)

// Many agents only know a command if it is all that a prompt contains. With any note before it, the model gets it as text.
test("a command as a thread's first prompt is all that the agent gets, and the next prompt brings the rest", async () => {
  const thread = await ThreadClient.open(backend, { cwd: project })
  // Each prompt is awaited before the next, so the records are in the order of sending and can be
  // picked by their index.
  await thread.send('/compact')
  await thread.idle()
  await thread.send('say 次は価格')
  await thread.idle()
  await thread.send('say 終わり')
  await thread.idle()
  const texts = told().map(prompt => prompt.texts)
  expect(texts[0]).toEqual(['/compact'])
  expect(texts[1]!.join('\n')).toContain('Never touch the migrations.')
  // The agent has heard the command itself, so it isn't repeated as a part of an unknown conversation.
  expect(texts[1]!.join('\n')).not.toContain('/compact')
  // The whole prompt is compared, so instructions that came a second time would fail here.
  expect(texts[2]).toEqual(['say 終わり'])
})

test('an agent whose background command the person has stopped waits, and learns who stopped it', async () => {
  const thread = await ThreadClient.open(backend, { cwd: project, permissionMode: 'fullAccess' })
  const { threadId } = thread
  // With full access, the edit would need no permission. If the file is missing at the end, the
  // agent wasn't woken by the stopped command.
  await thread.send('wake edit NOTES.md')
  const { backgroundTasks } = await thread.until(view => view.backgroundTasks.length > 0)
  await thread.idle()
  await backend.invoke('stop_ai_background_task', { threadId, taskId: backgroundTasks[0]!.id })
  const { nextStep } = await thread.until(view => !!view.nextStep)
  expect(nextStep!.ask).toContain('You stopped')
  expect(existsSync(join(project, 'NOTES.md'))).toBe(false)
  await thread.send('say On')
  await thread.idle()
  // The quotation is left open because only the beginning of the command is compared.
  expect(told().at(-1)!.texts.join('\n')).toContain(
    'The person has stopped the background command "until [ -e go ]',
  )
})
