import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openApp } from './start.mjs'
import { leaf, share, showTabs, tab } from './terminal.mjs'

export const title = 'Disk space'

const PROJECTS = 8
const FILES = Number(process.env.BENCH_FILES ?? 1_000_000)
const ms = value => `${value.toFixed(0)} ms`

/** Projects with as many installed files as a busy machine has. */
function fill(folder) {
  const each = 5
  const folders = Math.floor(FILES / PROJECTS / each)
  for (let project = 0; project < PROJECTS; project++) {
    const root = join(folder, `project-${project}`)
    for (let n = 0; n < folders; n++) {
      const inner = join(root, 'node_modules', `p${Math.floor(n / 100)}`, `d${n % 100}`)
      mkdirSync(inner, { recursive: true })
      for (let file = 0; file < each; file++) writeFileSync(join(inner, `${file}.js`), '')
    }
    writeFileSync(join(root, 'package.json'), '{}')
    spawnSync('git', ['init', '-q'], { cwd: root })
  }
}

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  fill(folder)
  const app = await openApp(folder)
  const { page } = app
  try {
    const invoke = (name, payload) =>
      page.evaluate(([name, payload]) => window.sidecar.invoke(name, payload), [name, payload])
    for (let n = 0; n < PROJECTS; n++) await invoke('add_project', { path: join(folder, `project-${n}`) })
    const cwd = join(folder, 'project-0')
    const { projects } = (await invoke('get_app_state', null)).data
    const shell = {
      kind: 'shell',
      scope: 'project',
      projectId: projects[0].id,
      groupId: null,
      label: 'Shell',
      cwd,
    }
    await showTabs(page, [tab('shell', leaf('shell', shell))])
    await page.locator('.xterm').first().click()
    await page.keyboard.type('cat\r')
    await page.waitForTimeout(500)
    const scan = page.evaluate(async () => {
      const started = performance.now()
      await window.sidecar.invoke('scan_disk', { worktreePaths: null })
      return performance.now() - started
    })
    const [time, keys] = await Promise.all([scan, timeKeys(page, false, 60)])
    return [
      [`${FILES.toLocaleString('en')} files measured (aim: 4 s a million)`, ms(time)],
      ['a key in a terminal meanwhile, 95 % (aim: 50 ms)', ms(share(keys, 0.95))],
    ]
  } finally {
    await app.quit()
    rmSync(folder, { recursive: true, force: true })
  }
}
