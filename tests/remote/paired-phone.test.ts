import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import type { CommandResult } from '@shared/contract/index.ts'
import type { RemoteControlPermissions } from '@shared/settings/agent-settings.ts'
import { findBrowser } from '@system/browsers.mjs'
import { personEnvironment } from '@system/person-environment.ts'
import { makeTestFolder, openApp, type OpenApp } from '../support/open-app.ts'
import { removeFolder } from '../support/remove-folder.ts'

let app: OpenApp
let browser: Browser | undefined
afterEach(async () => {
  await browser?.close()
  await app.quit()
  await removeFolder(app.folder)
})
async function openPhone(link: string): Promise<Page> {
  // Phones have a language. Without it, this browser couldn't open the folder of its downloads, whose name has an umlaut.
  browser = await chromium.launch({ executablePath: findBrowser().path, env: personEnvironment() })
  const phone = await browser.newPage({
    ignoreHTTPSErrors: true,
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    isMobile: true,
  })
  // An iPhone's browser has no idle callbacks.
  await phone.addInitScript(() => Reflect.deleteProperty(window, 'requestIdleCallback'))
  await phone.goto(link)
  return phone
}
const terminalText = (page: Page) =>
  page.evaluate(() => (document.querySelector('.xterm-rows') as HTMLElement | null)?.innerText ?? '')

test('a phone is paired, works within its permissions, reconnects automatically, and is locked out when removed', async () => {
  const folder = makeTestFolder()
  const project = join(folder, 'home', 'shop')
  mkdirSync(project)
  const scripts = { console: "PS1='> ' bash --norc" }
  writeFileSync(join(project, 'package.json'), JSON.stringify({ name: 'shop', scripts }))
  const git = (...args: string[]) => execFileSync('git', args, { cwd: project, encoding: 'utf8' })
  git('init', '-q')
  const agent = resolve('tests/support/scripted-agent.mjs')
  app = await openApp({
    folder,
    env: {
      ORVO_TEST_ADDRESS: '127.0.0.1',
      ORVO_SCRIPTED_AGENT: agent,
      ORVO_SCRIPTED_STEP_MS: '20',
      SHELL: '/bin/bash',
    },
    settings: { defaultAiProvider: 'scripted', terminalBlocksEnabled: false },
  })
  const { page: desk } = app
  await desk.setViewportSize({ width: 1280, height: 800 })
  const script = await desk.evaluate(async path => {
    const bridge = window.sidecar!
    await bridge.invoke('trust_git_repository', { cwd: path })
    const { projects } = (await bridge.invoke('add_project', { path })) as { projects: { id: string }[] }
    const { id } = projects[0]!
    await bridge.invoke('scan_project', { projectId: id })
    return `${id}:node::console`
  }, project)
  await desk.reload()

  const settings = desk.getByRole('button', { name: 'Settings' }).first()
  await settings.click()
  await desk.getByRole('button', { name: 'Remote control' }).click()
  await desk.getByRole('button', { name: 'Show code' }).click()
  await desk.getByRole('button', { name: 'Copy link' }).click()
  const readClipboard = () => desk.evaluate(() => window.sidecar!.clipboard.readText())
  await expect.poll(readClipboard).toContain('#pair=')

  const phone = await openPhone(await readClipboard())
  const errors: string[] = []
  phone.on('pageerror', error => errors.push(error.message))
  const tab = (name: string) => phone.getByRole('button', { name, exact: true })
  await tab('More').waitFor()
  expect(phone.url()).not.toContain('pair')
  expect(await tab('Agents').count()).toBe(0)
  await desk.getByText('Phone connected', { exact: true }).waitFor()
  await desk.keyboard.press('Escape')
  for (const name of [
    'Run terminals',
    'Use AI sessions',
    'Approve AI permission requests',
    'Use App AI assistant',
    'Mutate git state',
  ])
    await desk.getByRole('checkbox', { name }).click()
  await tab('Agents').waitFor()
  await settings.click()

  // An agent's request on the desktop is answered on the phone.
  await tab('More').tap()
  await desk.getByRole('button', { name: 'Quick pane types' }).first().click()
  await desk.getByRole('menuitem', { name: 'AI agent' }).click()
  await desk.getByRole('textbox', { name: 'Prompt' }).click()
  await desk.keyboard.type('edit notes.md\n')
  await tab('Agents, 1 need you').tap()
  await phone.getByRole('button', { name: /^Review/ }).tap()
  await phone.getByRole('button', { name: /Allow/ }).first().tap()
  await expect.poll(() => existsSync(join(project, 'notes.md'))).toBe(true)

  // Tapping a button in a dialog over the thread doesn't open a second page.
  await phone.getByRole('button', { name: /^Commit/ }).tap()
  const commit = phone.getByRole('dialog', { name: 'Commit' })
  // The dialog stays open, although the thread below was used last.
  await phone.waitForTimeout(1700)
  await commit.locator('[data-git-change-path="notes.md"]').getByRole('button', { name: 'Stage' }).tap()
  await expect.poll(() => git('diff', '--cached', '--name-only')).toContain('notes.md')
  // Each tap on "Back" goes back one step, also after a reload.
  const back = phone.getByRole('button', { name: 'Back to tree' })
  await commit.locator('[data-git-change-path="notes.md"]').tap()
  const diff = commit.getByRole('button', { name: 'Close diff preview' })
  await diff.waitFor()
  await back.last().tap()
  await diff.waitFor({ state: 'detached' })
  await phone.reload()
  await commit.locator('[data-git-change-path="notes.md"]').waitFor()
  await back.last().tap()
  await commit.waitFor({ state: 'detached' })
  // The photo is too long for one request, and still arrives together with its prompt.
  const photo = { name: 'photo.jpg', mimeType: 'image/jpeg', buffer: Buffer.alloc(9_000_000, 'photo') }
  await phone.locator('input[type=file]').last().setInputFiles(photo)
  await phone.getByRole('textbox', { name: 'Prompt' }).last().tap()
  await phone.keyboard.type('Look at this')
  await phone
    .getByRole('button', { name: /^Send message/ })
    .last()
    .tap()
  const readThreads = () => desk.evaluate(() => window.sidecar!.invoke('list_ai_session_views'))
  await expect.poll(async () => JSON.stringify(await readThreads())).toMatch(/"photo.jpg"[^}]*"size":9000000/)
  await back.tap()
  await phone
    .getByRole('button', { name: /notes\.md/ })
    .first()
    .tap()

  // Phone and desktop type in the same terminal, which keeps the desktop's width.
  await desk.getByRole('tab', { name: 'Scripts' }).click()
  await desk.getByRole('treeitem', { name: 'console' }).click()
  await desk.getByRole('button', { name: 'Run script' }).first().click()
  await expect.poll(() => terminalText(desk)).toMatch(/> \s*$/)
  await desk.keyboard.type('echo desk $(tput cols)\r')
  await expect.poll(() => terminalText(desk)).toMatch(/desk \d+/)
  const [, columns] = /desk (\d+)/.exec(await terminalText(desk))!
  await phone.reload()
  await phone.getByText('I looked after').last().waitFor()
  await phone.getByRole('button', { name: 'Back to tree' }).tap()
  await tab('More').tap()
  await tab('Scripts').tap()
  // The phone's back button only closes the topmost element.
  await phone.getByRole('button', { name: 'Project actions' }).tap()
  await phone.getByRole('menu').waitFor()
  await phone.evaluate(() => history.back())
  await phone.getByRole('menu').waitFor({ state: 'detached' })
  await phone.getByRole('treeitem', { name: 'console' }).tap()
  await phone.locator('[data-test=mobile-script-open-terminal]').tap()
  await expect.poll(() => terminalText(phone)).toContain(`desk ${columns}`)
  await phone.locator('.xterm').tap()
  await phone.keyboard.type('echo phone $(tput cols)\r')
  await expect.poll(() => terminalText(desk)).toContain(`phone ${columns}`)

  // The assistant's question appears on the device from which it was asked, also after a reload.
  while (await back.isVisible()) await back.tap()
  await tab('Orvo').tap()
  await phone.getByRole('textbox', { name: 'Message Orvo…' }).tap()
  await phone.keyboard.type(`use stop_script {"script_id":"${script}"}`)
  await phone.getByRole('button', { name: 'Send message' }).tap()
  const question = phone.getByRole('alertdialog', { name: 'Stop "console"?' })
  await question.waitFor()
  await phone.reload()
  await question.getByRole('button', { name: 'Run' }).tap()
  await phone.getByText('"stopped"').first().waitFor()

  const killed = app.backendPid()
  process.kill(killed, 'SIGKILL')
  await expect.poll(() => app.backendPid() || killed).not.toBe(killed)
  // Requests wait until the phone has reconnected.
  expect(await phone.evaluate(() => window.sidecar!.invoke('list_activity'))).toBeInstanceOf(Array)

  await settings.click()
  await desk.getByRole('button', { name: /^Remove .* on / }).click()
  await phone.getByText("This device isn't paired any more").waitFor()
  expect(await phone.locator('.xterm').count()).toBe(0)
  expect(errors).toEqual([])
})

test('a phone adds projects from the folder that is open to it, and can close, export and read the settings', async () => {
  const folder = makeTestFolder()
  const at = (name: string) => join(folder, 'home', name)
  for (const name of ['shop', 'open/warehouse', 'private']) {
    mkdirSync(at(name), { recursive: true })
    execFileSync('git', ['init', '-q'], { cwd: at(name) })
  }
  execFileSync('git', ['remote', 'add', 'origin', 'https://github.com/acme/shop.git'], { cwd: at('shop') })
  const remoteControlPermissions = { allowProjectManagement: true } as RemoteControlPermissions
  app = await openApp({
    folder,
    env: { ORVO_TEST_ADDRESS: '127.0.0.1' },
    settings: { remoteControlBaseDirectory: at('open'), remoteControlPermissions },
    projects: [at('shop')],
  })
  const { url } = (await app.page.evaluate(() =>
    window.sidecar!.invoke('create_remote_pairing_link'),
  )) as CommandResult<'create_remote_pairing_link'>
  const phone = await openPhone(url)
  const press = (name: string | RegExp) => phone.getByRole('button', { name }).tap()

  await press('More')
  await press('Pull requests')
  const settings = phone.getByRole('dialog', { name: 'Settings' })
  await press('Connect')
  await settings.getByText('This can only be changed on the computer.').waitFor()
  await press('More settings actions')
  await phone.getByRole('menuitem', { name: 'Export settings…' }).tap()
  const download = phone.waitForEvent('download')
  await press('Export')
  expect((await download).suggestedFilename()).toBe('orvo-settings.json')
  // Without the permission for terminals, the phone doesn't know these lists.
  expect(readFileSync(await (await download).path(), 'utf8')).not.toMatch(/mcpServers|customAgents/)
  await press('Close settings')
  await settings.waitFor({ state: 'detached' })
  await press('Connect')
  await settings.waitFor()
  await phone.evaluate(() => history.back())
  await settings.waitFor({ state: 'detached' })

  await press('Back to More')
  await press('Scripts')
  await press('Add project')
  expect(await phone.getByRole('button', { name: 'Open folder' }).count()).toBe(0)
  await press('Scan folders')
  await phone.getByText('1 of 1 selected').waitFor()
  expect((await phone.getByText('warehouse', { exact: true }).boundingBox())!.width).toBeGreaterThan(60)
  await press('Add 1 project')
  await phone.getByRole('treeitem', { name: 'warehouse' }).first().waitFor()

  await press('Back to More')
  await press('Settings')
  await press('Agents')
  await phone.getByText('This can only be changed on the computer.').waitFor()
  await phone.getByText('No agents found').waitFor()
  expect(await phone.getByRole('alert').count()).toBe(0)
  expect(await phone.getByRole('button', { name: 'New agent' }).isDisabled()).toBe(true)
})

test('the back button of a phone closes a menu before it leaves the app', async () => {
  const remoteControlPermissions = {
    allowAiSessions: true,
    allowAppAiAssistant: true,
  } as RemoteControlPermissions
  const folder = makeTestFolder()
  const shop = join(folder, 'home', 'shop')
  mkdirSync(shop)
  app = await openApp({
    folder,
    env: { ORVO_TEST_ADDRESS: '127.0.0.1' },
    settings: { remoteControlPermissions },
    projects: [shop],
  })
  const { url } = (await app.page.evaluate(() =>
    window.sidecar!.invoke('create_remote_pairing_link'),
  )) as CommandResult<'create_remote_pairing_link'>
  const phone = await openPhone(url)
  const back = () => phone.evaluate(() => history.back())
  for (const [tab, opener] of [
    ['Orvo', 'Attach'],
    ['Agents', 'New AI session'],
  ] as const) {
    await phone.getByRole('button', { name: tab, exact: true }).tap()
    // The menu can be opened and closed again.
    for (let time = 0; time < 2; time++) {
      await phone.getByRole('button', { name: opener, exact: true }).tap()
      await phone.getByRole('menu').waitFor()
      await back()
      await phone.getByRole('menu').waitFor({ state: 'detached' })
    }
    await phone.getByRole('button', { name: opener, exact: true }).waitFor()
  }
  await back()
  await expect.poll(() => phone.url()).toBe('about:blank')
})

test('a phone that has lost its network still does what needs code that it has not used before', async () => {
  const remoteControlPermissions = { allowTaskRead: true, allowTaskWrite: true } as RemoteControlPermissions
  const folder = makeTestFolder()
  const shop = join(folder, 'home', 'shop')
  mkdirSync(shop)
  const env = { ORVO_TEST_ADDRESS: '127.0.0.1' }
  app = await openApp({ folder, env, settings: { remoteControlPermissions }, projects: [shop] })
  const url = await app.page.evaluate(async () => {
    const invoke = (command: string, payload?: object) => window.sidecar!.invoke(command, payload)
    const { data } = (await invoke('get_app_state')) as { data: { projects: { id: string }[] } }
    const draft = { title: 'Panier', body: '', status: 'backlog', size: 's', parentId: null, attachments: [] }
    await invoke('create_task', { projectId: data.projects[0]!.id, draft })
    return ((await invoke('create_remote_pairing_link')) as { url: string }).url
  })
  const phone = await openPhone(url)
  const parts = await phone.evaluate(async () => (await (await fetch('/parts.json')).json()) as string[])
  await expect.poll(() => phone.locator(`link[href="/${parts.at(-1)}"]`).count()).toBe(1)
  await phone.route('**', request => request.abort())
  await phone.getByRole('button', { name: 'Tasks', exact: true }).tap()
  await phone.getByRole('button', { name: '#1 Panier' }).tap()
  await phone.getByRole('button', { name: 'Change status, now Backlog' }).first().tap()
  await phone.getByRole('menu').getByText('Human review').tap()
  await phone.getByRole('button', { name: 'Change status, now Human review' }).first().waitFor()
})
