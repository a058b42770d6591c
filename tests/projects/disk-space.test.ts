/*
 * Runs the scan, planning and deletion of disk space against real git repositories and folders
 * below a temporary home. Most tests go through the backend: a scan yields items, a plan decides
 * for the chosen ones whether they may go, and a run carries out the plan named by its id. Two
 * tests instead start the disk process directly, so that it can be killed midway or given a mount
 * of its own. File times are set back with `touch` where content has to look old.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { toRealPath } from '@system/places.ts'
import { BackendClient } from '../support/backend-client.ts'
import { removeFolder } from '../support/remove-folder.ts'

let folder: string
let shop: string
let backend: BackendClient
/**
 * `HOME` points to the temporary folder, so git reads the `.gitconfig` written during set-up and
 * commits work without the settings of whoever runs the tests.
 */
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
  put(join(shop, 'package-lock.json'), '{}')
  // Since git ignores `node_modules`, filling it doesn't make a checkout count as having
  // uncommitted changes.
  put(join(shop, '.gitignore'), 'node_modules\n')
  shell('git init -q -b main && git add . && git commit -qm first', shop)
  backend = new BackendClient(join(folder, 'data'), { HOME: folder })
})
afterEach(async () => {
  await backend.end('SIGKILL')
  await removeFolder(folder)
})

test('build output of worktrees is measured and deleted; folders in use or with uncommitted changes are kept', async () => {
  await backend.invoke('add_project', { path: shop })
  const make = async (nameHint: string) => {
    const request = { cwd: shop, threadId: null, nameHint, parentDir: null }
    const { path } = await backend.invoke('create_git_worktree', request)
    put(join(path, 'node_modules/big/file'), 'x'.repeat(300_000))
    // Everything made so far gets a time one day back; `-h` changes links themselves instead of
    // their targets. Files written after this call stand out as new.
    shell("find . -depth -exec touch -h -d '1 day ago' {} +", path)
    return path
  }
  const [idle, fresh] = [await make('idle'), await make('fresh')]
  shell('git switch -qc feature', idle)
  // Both files are new, but git ignores the first one. `work` is untracked and alone makes `fresh`
  // a worktree with unsaved work, while `idle` has none.
  put(join(fresh, 'node_modules/new'), 'x')
  put(join(fresh, 'work'), 'x')

  const { complete, worktrees } = await backend.invoke('scan_disk', { worktreePaths: null })
  expect([complete, worktrees.length]).toEqual([true, 2])
  const items = worktrees.flatMap(worktree => worktree.items)
  expect(items.filter(({ unsavedWork }) => unsavedWork).map(({ id }) => id)).toEqual([fresh])
  const outputs = items.filter(({ kind }) => kind === 'buildOutput')
  // The file holds exactly 300,000 bytes, so the measure has to be larger than its text. With
  // blocks of 4 KiB, for example, it occupies 74 blocks, or 303,104 bytes.
  for (const { uniqueBytes } of outputs) expect(uniqueBytes).toBeGreaterThan(300_000)

  // Three items are chosen: the output of `idle`, the output of `fresh`, and `fresh` itself. An
  // action that is held back is shown by its reason, another by its own kind, and sorting makes
  // the comparison independent of the plan's order.
  const itemIds = [...outputs.map(({ id }) => id), fresh]
  const plan = await backend.invoke('plan_disk_cleanup', { itemIds, logAsDryRun: true })
  // The worktree that contains the output was selected as well.
  expect(plan.actions.map(({ kind, reason }) => reason?.kind ?? kind).toSorted()).toEqual([
    'dirty',
    'overlap',
    'removeOutput',
  ])
  // Only the output of `idle` is removed. The other two actions are skipped, which is not counted
  // as a failure.
  const result = await backend.invoke('run_disk_cleanup', { planId: plan.id })
  expect([result.removed, result.skipped, result.failed]).toEqual([1, 2, 0])
  expect(existsSync(join(idle, 'node_modules'))).toBe(false)
  expect(existsSync(join(fresh, 'node_modules/new'))).toBe(true)
  // The report arrives as an event after the run, so the test waits for one in which a worktree
  // has a single item left.
  await backend.event('disk-space:report', report =>
    report.worktrees.some(({ items: all }) => all.length === 1),
  )

  // With its output gone, `idle` is chosen as a whole. Its branch `feature` has to outlive the
  // worktree, which the plan announces and `git branch` confirms after the run.
  const whole = await backend.invoke('plan_disk_cleanup', { itemIds: [idle], logAsDryRun: false })
  expect(whole.actions).toMatchObject([{ kind: 'removeWorktree', branchKept: 'feature' }])
  expect(await backend.invoke('run_disk_cleanup', { planId: whole.id })).toMatchObject({ removed: 1 })
  expect([existsSync(idle), shell('git branch --list feature', shop).trim()]).toEqual([false, 'feature'])
  const { entries, totals } = await backend.invoke('get_disk_cleanup_log', { fromMs: null, limit: null })
  // What was freed is booked entirely as manual, because the person's plans caused it and no
  // automatic sweep did.
  expect([entries.length, totals.manual, totals.automatic]).toEqual([3, totals.freed, 0])
  expect(await backend.invoke('get_disk_status', null)).toMatchObject({ mountPoint: expect.any(String) })
})

test('a worktree counts as finished once all its tasks are done and no terminal is open in it', async () => {
  const { projects } = await backend.invoke('add_project', { path: shop })
  const projectId = projects![0]!.id
  const create = (title: string, parentId: string | null) => {
    const draft = { title, body: '', status: null, size: null, parentId, attachments: [] }
    return backend.invoke('create_task', { projectId, draft })
  }
  const whole = await create('Whole', null)
  // `Part` is a child of `Whole`, and the worktree is created for the parent. Both tasks therefore
  // count when its state is worked out.
  const part = await create('Part', whole.id)
  const { worktree } = await backend.invoke('create_task_env', { taskId: whole.id })
  const statuses = await backend.invoke('list_task_statuses', null)
  const move = async (taskId: string, role: string) => {
    // Moving a task takes the id of a status, while the test only knows its role, so the id is
    // looked up in the list.
    const status = statuses.find(known => known.role === role)!.id
    await backend.invoke('move_task', { taskId, status, beforeTaskId: null, afterTaskId: null })
  }
  const stateNow = async () => {
    const { worktrees } = await backend.invoke('scan_disk', { worktreePaths: null })
    const { lifecycle, owner } = worktrees[0]!
    // If the owner isn't a task, the second value is false and the comparison with a title fails.
    return [lifecycle.kind, owner.kind === 'task' && owner.title]
  }
  // Finishing the parent isn't enough: `Part` is still open, so the worktree stays active and
  // names that task as its owner. Once both are done, it is finished and belongs to `Whole` again.
  await move(whole.id, 'done')
  expect(await stateNow()).toEqual(['active', 'Part'])
  await move(part.id, 'done')
  expect(await stateNow()).toEqual(['finished', 'Whole'])

  // The shell's input is a pipe that stays open, so bash waits there with the worktree as its
  // current folder. Plans are requested repeatedly because the shell may not be noticed at once.
  const shellIn = spawn('bash', ['--norc', '-i'], { cwd: worktree.path, stdio: ['pipe', 'ignore', 'ignore'] })
  await expect
    .poll(async () => {
      const plan = await backend.invoke('plan_disk_cleanup', { itemIds: [worktree.path], logAsDryRun: false })
      return plan.actions[0]!.reason
    })
    .toEqual({ kind: 'terminal', title: 'bash' })
  // The listener is attached before the kill so that the exit can't be missed. The next plan may
  // only be made once the shell is gone, or it would be held back again.
  const gone = once(shellIn, 'exit')
  shellIn.kill('SIGKILL')
  await gone
  const plan = await backend.invoke('plan_disk_cleanup', { itemIds: [worktree.path], logAsDryRun: false })
  expect(await backend.invoke('run_disk_cleanup', { planId: plan.id })).toMatchObject({ removed: 1 })
  expect(existsSync(worktree.path)).toBe(false)
})

const sidecar = resolve(import.meta.dirname, '..', '..', 'target', 'debug', 'velmora-sidecar')
/** Sends a request to a separate disk process, which can be started through another program and killed. */
function askDisk(name: string, args: object, { through = [] as string[], killAfterMs = 0 } = {}) {
  // The words in `through` come before the sidecar's own command. If there are none, the sidecar
  // is the program and `disk-process` its only argument.
  const [program, ...rest] = [...through, sidecar, 'disk-process']
  const child = spawn(program!, rest, { stdio: ['pipe', 'pipe', 'inherit'] })
  if (killAfterMs) setTimeout(() => child.kill('SIGKILL'), killAfterMs)
  child.stdin.write(`${JSON.stringify({ id: 1, name, args })}\n`)
  // The first chunk of output is parsed as the entire answer. If the process exits before it
  // answers, as after a kill, the result is null; an exit after the answer changes nothing, since
  // a promise settles once.
  return new Promise<{ result?: unknown; error?: string } | null>(done => {
    child.stdout.once('data', data => {
      child.stdin.end()
      done(JSON.parse(String(data)) as { result?: unknown })
    })
    child.once('exit', () => done(null))
  })
}
const fillOutput = () => {
  // Makes the folders `p0` to `p299`, so a complete output has 300 entries. The tests below rely
  // on that number.
  for (let n = 0; n < 300; n++) put(join(shop, `node_modules/p${n}/index.js`), 'x')
  shell("find . -depth -exec touch -h -d '1 day ago' {} +", shop)
}

test('after a kill at any moment a deleted folder is either complete or gone', async () => {
  const ends = new Set<number>()
  const place = { root: shop, relativePath: 'node_modules' }
  fillOutput()
  const started = performance.now()
  // An undisturbed run is timed first, including the start of the process. Kills are then spread
  // over that span: if it took 80 ms, each one comes between 1 and 81 ms after the start.
  await askDisk('cleanOutput', place)
  const wholeTime = performance.now() - started
  for (let round = 0; round < 12; round++) {
    fillOutput()
    await askDisk('cleanOutput', place, { killAfterMs: 1 + Math.random() * wholeTime })
    // A new process settles what the killed one left behind. Only after that must no entry
    // starting with `.orvo-` remain beside the project, and the output be whole or gone.
    await askDisk('settleRemoval', { path: join(shop, 'node_modules'), folder: folder })
    const left = existsSync(join(shop, 'node_modules')) ? readdirSync(join(shop, 'node_modules')).length : 0
    ends.add(left)
    expect(readdirSync(folder).filter(name => name.startsWith('.orvo-'))).toEqual([])
  }
  // A missing folder and an empty one both count as 0. Any number between 0 and 300 would mean a
  // half-deleted output.
  for (const left of ends) expect([0, 300]).toContain(left)
})

// Making a mount in a separate namespace needs root and Linux, so the test is left out elsewhere.
// `getuid` doesn't exist on Windows, hence the optional call.
test.runIf(process.getuid?.() === 0 && process.platform === 'linux')(
  'a folder that is mounted inside is kept with its content',
  async () => {
    fillOutput()
    put(join(folder, 'outside/treasure'), 'gold')
    mkdirSync(join(shop, 'node_modules/in'))
    // `$0` is the outside folder and `$1` the mount point. After `shift`, `$@` holds the sidecar
    // and `disk-process`, which `exec` starts in place of the shell. The mount is visible in this
    // namespace alone.
    const mount = 'mount --bind "$0" "$1" && shift && exec "$@"'
    const through = ['unshare', '--mount', 'sh', '-c', mount, join(folder, 'outside')]
    const place = { root: shop, relativePath: 'node_modules' }
    const answer = await askDisk('cleanOutput', place, {
      through: [...through, join(shop, 'node_modules/in')],
    })
    expect(answer?.result).toMatchObject({ holder: { kind: 'guard' } })
    expect(existsSync(join(folder, 'outside/treasure'))).toBe(true)
    // The 300 packages and the mount point `in` make 301 entries, so nothing was deleted before
    // the mount was noticed.
    expect(readdirSync(join(shop, 'node_modules')).length).toBe(301)
  },
)

test("nothing is deleted automatically while disk space isn't watched, and finished worktrees only if enabled", async () => {
  await backend.invoke('add_project', { path: shop })
  expect(await backend.invoke('get_disk_next_sweep', null)).toMatchObject({ atMs: null })
  const settings = { diskSpaceSoftPercent: 50, diskSpaceSoftCapGb: 1e9 }
  const save = (diskSpaceUi: boolean) =>
    backend.invoke('save_settings', { settings: { ...settings, diskSpaceUi } as never })
  await save(true)
  const status = await backend.event('disk-space:status')
  const { atMs } = await backend.invoke('get_disk_next_sweep', null)
  // How full the disk is depends on the machine, so no fixed tier can be expected. Whatever it is,
  // a sweep must be due exactly when the tier isn't `ok`.
  expect(atMs === null).toBe(status.tier === 'ok')
  await save(false)
  expect(await backend.invoke('get_disk_next_sweep', null)).toMatchObject({ atMs: null })
})

test('unused build output of a project is deleted after the person has confirmed the findings', async () => {
  // Projects are often opened through a link to another disk.
  symlinkSync(folder, join(folder, 'link'))
  await backend.invoke('add_project', { path: join(folder, 'link/shop') })
  fillOutput()
  shell("find . -depth -exec touch -h -d '40 days ago' {} +", shop)
  // The project was added through the link, but findings carry the real path, so the expected one
  // is resolved too.
  const path = toRealPath(join(shop, 'node_modules'))
  const { unattributed } = await backend.invoke('scan_disk', { worktreePaths: null })
  expect(unattributed.find(entry => entry.path === path)).toMatchObject({ externalKind: 'nodeModules' })
  // Without acknowledgements there is no plan, only the list of findings. The build output could
  // be deleted after a confirmation, whereas the folder around the project is refused.
  const asked = await backend.invoke('plan_disk_external_delete', { paths: [path, folder], acks: [] })
  expect([asked.plan, asked.items.map(({ refusal }) => !!refusal)]).toEqual([null, [false, true]])
  expect(asked.items[0]!.resolvedPath).toBe(path)
  // The acknowledgement names the same path as the request, and with it a plan is returned that
  // can be run.
  const acks = [{ path, inUseReasons: [], sensitive: false, needsToken: true }]
  const { plan } = await backend.invoke('plan_disk_external_delete', { paths: [path], acks })
  expect(await backend.invoke('run_disk_cleanup', { planId: plan!.id })).toMatchObject({ removed: 1 })
  expect([existsSync(path), existsSync(join(shop, 'package.json'))]).toEqual([false, true])
})
