import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { BackendClient } from './backend-client.ts'
import { removeFolder } from './remove-folder.ts'

let folder: string
let shop: string
let backend: BackendClient
const shell = (command: string, cwd: string) =>
  execFileSync('bash', ['-c', command], { cwd, encoding: 'utf8', env: { ...process.env, HOME: folder } })
const put = (path: string, text: string) => {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
}
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-disk-'))
  shop = join(folder, 'shop')
  put(join(folder, '.gitconfig'), '[user]\nname=Jane\nemail=jane@example.com\n')
  put(join(shop, 'package.json'), '{}')
  put(join(shop, '.gitignore'), 'node_modules\n')
  shell('git init -q -b main && git add . && git commit -qm first', shop)
  backend = new BackendClient(join(folder, 'data'), { HOME: folder })
})
afterEach(async () => {
  await backend.end('SIGKILL')
  await removeFolder(folder)
})

test('build output of worktrees is measured, planned and deleted; what is in use or unsaved stays', async () => {
  await backend.invoke('add_project', { path: shop })
  const make = async (nameHint: string) => {
    const request = { cwd: shop, threadId: null, nameHint, parentDir: null }
    const { path } = await backend.invoke('create_git_worktree', request)
    put(join(path, 'node_modules/big/file'), 'x'.repeat(300_000))
    shell("find . -depth -exec touch -h -d '1 day ago' {} +", path)
    return path
  }
  const [idle, fresh] = [await make('idle'), await make('fresh')]
  put(join(fresh, 'node_modules/new'), 'x')
  put(join(fresh, 'work'), 'x')

  const { complete, worktrees } = await backend.invoke('scan_disk', { worktreePaths: null })
  expect([complete, worktrees.length]).toEqual([true, 2])
  const items = worktrees.flatMap(worktree => worktree.items)
  expect(items.filter(({ unsavedWork }) => unsavedWork).map(({ id }) => id)).toEqual([fresh])
  const outputs = items.filter(({ kind }) => kind === 'buildOutput')
  for (const { uniqueBytes } of outputs) expect(uniqueBytes).toBeGreaterThan(300_000)

  const itemIds = [...outputs.map(({ id }) => id), fresh]
  const plan = await backend.invoke('plan_disk_cleanup', { itemIds, logAsDryRun: true })
  // The whole of it was chosen as well.
  expect(plan.actions.map(({ kind, reason }) => reason?.kind ?? kind).toSorted()).toEqual([
    'dirty',
    'overlap',
    'removeOutput',
  ])
  const result = await backend.invoke('run_disk_cleanup', { planId: plan.id })
  expect([result.removed, result.skipped, result.failed]).toEqual([1, 2, 0])
  expect(existsSync(join(idle, 'node_modules'))).toBe(false)
  expect(existsSync(join(fresh, 'node_modules/new'))).toBe(true)
  await backend.event('disk-space:report', report =>
    report.worktrees.some(({ items: all }) => all.length === 1),
  )

  const whole = await backend.invoke('plan_disk_cleanup', { itemIds: [idle], logAsDryRun: false })
  expect(await backend.invoke('run_disk_cleanup', { planId: whole.id })).toMatchObject({ removed: 1 })
  expect(existsSync(idle)).toBe(false)
  const { entries, totals } = await backend.invoke('get_disk_cleanup_log', { fromMs: null, limit: null })
  expect([entries.length, totals.manual, totals.automatic]).toEqual([3, totals.freed, 0])
  expect(await backend.invoke('get_disk_status', null)).toMatchObject({ mountPoint: expect.any(String) })
})
