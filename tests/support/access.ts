import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { newAutomation } from '@shared/automations/new-automation.ts'
import type { LibraryArtifactSummary } from '@shared/library/artifact-records.ts'
import { createBoundLeaf, createSplitNode } from '@shared/workspace/layout-tree.ts'
import type { LayoutNode } from '@shared/workspace/layout-types.ts'
import type { BindingOf, PaneBindingKind } from '@shared/workspace/pane-binding-types.ts'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect } from 'vitest'
import { type SeededForge, seedForge } from '../forge/seeded-forge.ts'
import { makeTestFolder, openApp, type OpenApp } from './open-app.ts'
import { removeFolder } from './remove-folder.ts'

// For accessibility tests: opens a window for each of them, which can have records of every kind.

const axe = readFileSync(resolve('node_modules/axe-core/axe.min.js'), 'utf8')
const THEMES = {
  light: { colorScheme: 'light', forcedColors: 'none' },
  dark: { colorScheme: 'dark', forcedColors: 'none' },
  contrast: { colorScheme: 'light', forcedColors: 'active' },
} as const
let seeded: SeededForge
let app: OpenApp
export let page: Page
/** Accessibility violations by the name of the view. */
export let faults: Record<string, string[]> = {}

export const invoke = <T>(command: string, payload?: unknown) =>
  page.evaluate(([name, given]) => window.sidecar!.invoke(name, given), [
    command,
    payload,
  ] as const) as Promise<T>
export const button = (name: string | RegExp) => page.getByRole('button', { name }).first()

/** Finds accessibility violations in a part of the page. Between themes only colours differ. */
function findFaults(part: string, onlyColors: boolean): Promise<string[]> {
  return page.evaluate(
    async ([selector, rules]) => {
      const known = window as unknown as { axe: typeof import('axe-core') }
      const visibleWords = (element: Element) => {
        const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
        while (texts.nextNode()) {
          const { parentElement: parent, textContent } = texts.currentNode
          const words = textContent!.replaceAll('\u00a0', ' ').trim()
          if (words && parent!.checkVisibility() && !parent!.closest('[aria-hidden="true"], kbd'))
            return words
        }
        return ''
      }
      /** Voice control uses the visible label, so the accessible name must contain it. Other text may be in the description. */
      const isCalledAsItReads = (element: Element) =>
        !!element.getAttribute('aria-label')?.toLowerCase().includes(visibleWords(element).toLowerCase())
      // Waits for colour transitions, which may start late on a busy machine.
      await new Promise(done => setTimeout(done, 60))
      await new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))
      const changes = document.getAnimations().filter(one => one instanceof CSSTransition)
      const late = new Promise(done => setTimeout(done, 1000))
      await Promise.race([late, Promise.allSettled(changes.map(({ finished }) => finished))])
      const { violations } = await known.axe.run(selector, {
        runOnly: rules,
        rules: rules.length > 1 ? { 'label-content-name-mismatch': { enabled: true } } : {},
        resultTypes: ['violations'],
        preload: false,
      })
      return violations.flatMap(({ id, nodes }) =>
        nodes.flatMap(({ any, html, target }) => {
          const element = document.querySelector(String(target[0]))
          if (id === 'label-content-name-mismatch' && element && isCalledAsItReads(element)) return []
          return `${id}: ${html.slice(0, 200)} ${any[0]?.message ?? ''}`
        }),
      )
    },
    [
      part,
      onlyColors ? ['color-contrast'] : ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa', 'wcag22aa'],
    ] as const,
  )
}
/** Functions that open each view, by its name. */
export type Views = Record<string, () => Promise<unknown>>
/**
 * Checks views in each theme. Switching the theme renders the whole window again, so all views are checked before the next one.
 */
export async function lookThrough(views: Views, part = 'body'): Promise<void> {
  for (const [theme, media] of Object.entries(THEMES)) {
    await page.emulateMedia({ ...media, reducedMotion: 'reduce' })
    if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe)
    for (const [view, open] of Object.entries(views)) {
      await open()
      const found = await findFaults(part, theme !== 'light')
      if (found.length) faults[`${view}, ${theme}`] = found
    }
  }
}
export const look = (view: string, part?: string) => lookThrough({ [view]: async () => {} }, part)
export async function choose(command: string): Promise<void> {
  await page.keyboard.press('Control+k')
  await page.getByRole('combobox', { name: 'Search' }).fill(command)
  await page.getByRole('option', { name: command }).first().click()
}

beforeEach(async () => {
  faults = {}
  seeded = await seedForge()
  const folder = makeTestFolder()
  const shop = join(folder, 'home', 'code', 'shop')
  mkdirSync(shop, { recursive: true })
  execFileSync('git', ['init', '-q'], { cwd: shop })
  const { bin, forge } = seeded
  const env = {
    PATH: `${bin}:${process.env.PATH}`,
    ORVO_GITHUB_ADDRESS: forge.base,
    ORVO_GITHUB_CLIENT_ID: 'stand-in',
    ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'),
    ORVO_SCRIPTED_STEP_MS: '5',
  }
  app = await openApp({ folder, env })
  page = app.page
  await page.setViewportSize({ width: 1500, height: 1100 })
})
afterEach(async () => {
  await app.quit()
  seeded.forge.close()
  seeded.sample.remove()
  await removeFolder(app.folder)
})

/** Adds records of every kind, and dashboards with every kind of pane; returns the dashboards' names. */
export async function fillRecords(): Promise<string[]> {
  writeFileSync(join(seeded.app, 'package.json'), '{ "scripts": { "dev": "echo ready; sleep 600" } }')
  mkdirSync(join(seeded.app, 'docs'), { recursive: true })
  writeFileSync(join(seeded.app, 'docs', 'new.md'), 'new\n')
  // The backend starts while the window is open already. This text tells that it has answered.
  await page.getByText('No projects yet').waitFor()
  await invoke('trust_git_repository', { cwd: seeded.app })
  const added = await invoke<{ projects: { id: string }[] }>('add_project', { path: seeded.app })
  const projectId = added.projects[0]!.id
  const settings = await invoke<object>('get_settings')
  const own = {
    ...settings,
    colorScheme: 'system',
    defaultAiProvider: 'scripted',
    diskSpaceUi: true,
    // Hidden tabs would also be rendered again in each theme.
    inactiveTabCacheSize: 0,
    diskSpaceRailButton: 'always',
    extensionsEnabled: true,
  }
  await invoke('save_settings', { settings: own })
  const draft = {
    title: 'Pay by card',
    body: 'Soon',
    status: null,
    size: null,
    parentId: null,
    attachments: [],
  }
  const { id: taskId } = await invoke<{ id: string }>('create_task', { projectId, draft })
  const automation = newAutomation(projectId)
  await invoke('add_automation', { automation })
  await invoke('extensions_import', { path: resolve('tests/extensions/hello') })
  const [hello] = await invoke<{ installationId: string }[]>('extensions_list')
  const asked = await invoke<{ pendingId: string; review: { reviewDigest: string } }>(
    'extensions_review',
    hello,
  )
  await invoke('extensions_approve', { pendingId: asked.pendingId, reviewDigest: asked.review.reviewDigest })
  const cwd = seeded.app
  const files = [{ path: 'index.html', content: '<h1>Lists</h1>' }]
  const prompts = {
    made: `use artifact_create ${JSON.stringify({ title: 'Lists', files })}`,
    asks: 'edit c.md line',
  }
  for (const [threadId, prompt] of Object.entries(prompts)) {
    const spec = { agentId: 'scripted', label: 'New thread', threadId, cwd, projectRootPath: cwd }
    await invoke('ensure_ai_session_view', { spec })
    await invoke('send_ai_session_prompt', { threadId, request: { prompt } })
  }
  const artifacts = () =>
    invoke<LibraryArtifactSummary[]>('list_library_artifacts', { scope: { kind: 'all' } })
  await expect.poll(async () => (await artifacts()).length).toBe(1)

  const place = { projectId, cwd, label: 'app' }
  const pull = { ...place, repoFullName: 'acme/app', number: 1 }
  const commitSha = execFileSync('git', ['rev-parse', 'HEAD'], { cwd, encoding: 'utf8' }).trim()
  const ai = {
    provider: 'scripted',
    cwd,
    label: 'New thread',
    target: 'local',
    projectRootPath: cwd,
  } as const
  /** A binding for each kind of pane. */
  const panes: { [K in PaneBindingKind]: BindingOf<K> } = {
    script: { kind: 'script', scriptId: `${projectId}:node::dev` },
    shell: { kind: 'shell', scope: 'project', groupId: null, ...place },
    customScript: { kind: 'customScript', command: 'echo hello', cwd },
    unresolvedBinding: { kind: 'unresolvedBinding', projectId, originalKind: 'script', hint: {} },
    ai: { kind: 'ai', ...ai, threadId: 'asks' },
    artifact: { kind: 'artifact', artifactId: (await artifacts())[0]!.id },
    gitCommit: { kind: 'gitCommit', ...place },
    gitCommitDiff: { kind: 'gitCommitDiff', ...place, commitSha },
    gitCommitGraph: { kind: 'gitCommitGraph', ...place, branchMode: 'auto', branchRefs: [] },
    gitRefDiff: {
      kind: 'gitRefDiff',
      ...place,
      baseRef: 'main',
      headRef: 'origin/feature',
      mergeBase: true,
      path: null,
    },
    gitFileHistory: { kind: 'gitFileHistory', ...place, path: 'app.txt' },
    gitBlame: { kind: 'gitBlame', ...place, path: 'app.txt', rev: null },
    gitWorktree: { kind: 'gitWorktree', projectId, projectRootPath: cwd, worktreePath: cwd, label: 'app' },
    pullRequest: { kind: 'pullRequest', ...pull },
    pullRequestDiff: { kind: 'pullRequestDiff', ...pull, path: null },
    libraryContent: { kind: 'libraryContent', projectId, filter: { type: 'webPage' }, label: 'Library' },
    taskBoard: { kind: 'taskBoard', projectId, label: 'Tasks' },
    task: { kind: 'task', projectId, taskId, label: 'Pay by card' },
    automation: { kind: 'automation', automationId: automation.id, projectId, label: automation.name },
    browser: { kind: 'browser', browserId: 'b', url: 'about:blank' },
    extension: { kind: 'extension', extensionId: 'hello', paneId: 'main', instanceId: 'i' },
  }
  const leaves: LayoutNode[] = [
    null,
    { kind: 'ai', ...ai, threadId: 'made' } as const,
    { kind: 'task', projectId, taskId: null, draftId: 'd', label: 'New task' } as const,
    ...Object.values(panes),
  ].map(createBoundLeaf)
  const dashboards = []
  for (let at = 0; at < leaves.length; at += 6) {
    const rows = [0, 2, 4]
      .map(row => leaves.slice(at + row, at + row + 2))
      .filter(({ length }) => length)
      .map(row => row.reduce((first, second) => createSplitNode('horizontal', first, second)))
    const root = rows.reduceRight((below, row) => createSplitNode('vertical', row, below))
    dashboards.push({
      id: `d${at}`,
      name: `Panes from ${at}`,
      icon: 'lucide:eye',
      attachedProjectId: null,
      root,
    })
  }
  await invoke('save_dashboards', { dashboards })
  await page.reload()
  await page.getByRole('tab', { name: 'Scripts' }).waitFor()
  return dashboards.map(({ name }) => name)
}
