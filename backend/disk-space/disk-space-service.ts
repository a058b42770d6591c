import { existsSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { join } from 'node:path'
import type { DiskStatus } from '@shared/contract/disk-space.ts'
import type { Invoke } from '../automations/run-context.ts'
import type { Backend, Service } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { findProject } from '../workspace/app-data.ts'
import { DiskCleanup } from './disk-cleanup.ts'
import { DiskScan } from './disk-scan.ts'
import { findMountPoint } from './folder-use.ts'
import { readFreeSpace } from './free-space.ts'

/** File systems that keep equal parts of files only once: btrfs, XFS, bcachefs. */
const SHARING = [0x9123683e, 0x58465342, 0xca451a4e]

/** What the disk has room for, what worktrees take of it, and what of that can be had back. */
export function createDiskSpaceService(backend: Backend, invoke: Invoke): Service {
  const scan = new DiskScan(backend, invoke)
  const cleanup = new DiskCleanup(backend, scan, invoke)
  const settings = () => readSettings(backend.database.documents)
  const watched = () => settings().gitWorktreeParentDirectory || backend.folder

  async function readStatus(): Promise<DiskStatus> {
    const folder = watched()
    const space = await readFreeSpace(folder, settings())
    const place = existsSync(folder) ? folder : backend.folder
    const { type } = await statfs(place)
    return {
      ...space,
      mountPoint: findMountPoint(place),
      checkedAtMs: Date.now(),
      mayShareExtents: SHARING.includes(type),
    }
  }
  return {
    handlers: {
      get_disk_status: readStatus,
      get_disk_report: () => scan.report,
      get_disk_keep: () => scan.keep,
      get_disk_in_use: () => scan.listInUse(),
      set_disk_keep: ({ worktreePath, keep }) => scan.setKeep(worktreePath, keep),
      async scan_disk({ worktreePaths }) {
        const report = await scan.scan(worktreePaths)
        backend.emit('disk-space:status', await readStatus())
        backend.emit('disk-space:in-use', await scan.listInUse())
        return report
      },
      cancel_disk_scan() {
        scan.cancel()
        return null
      },
      plan_disk_cleanup: ({ itemIds, logAsDryRun }) => cleanup.plan(itemIds, logAsDryRun),
      run_disk_cleanup: ({ planId }) => cleanup.run(planId),
      cancel_disk_cleanup() {
        cleanup.cancel()
        return null
      },
      get_disk_cleanup_log: request => cleanup.readLog(request),
      async get_disk_preflight({ projectId }) {
        const { tier, freeBytes } = await readFreeSpace(watched(), settings())
        const worktrees = scan.report?.worktrees ?? []
        const own = worktrees.filter(worktree => worktree.projectId === projectId)
        const sizes = own.flatMap(({ worktreeBytes }) => worktreeBytes ?? [])
        // From the last report: the person waits.
        const idle = worktrees
          .filter(({ lifecycle, path }) => lifecycle.kind === 'finished' && !scan.keep.paths[path])
          .flatMap(({ items }) => items.filter(({ kind }) => kind === 'buildOutput'))
        return {
          tier,
          belowWarn: tier !== 'ok',
          freeBytes,
          reclaimableBytes: idle.reduce((sum, { uniqueBytes }) => sum + uniqueBytes, 0),
          ...(sizes.length && {
            typicalWorktreeBytes: Math.round(sizes.reduce((sum, size) => sum + size, 0) / sizes.length),
          }),
          runningTasks: 0,
          cargoProject: existsSync(
            join(findProject(backend.database.documents, projectId).path, 'Cargo.toml'),
          ),
          itemIds: idle.map(({ id }) => id),
        }
      },
    },
  }
}
