import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Backend, Service } from '../service.ts'
import { readSettings } from '../settings/settings-service.ts'
import { findProject } from '../workspace/app-data.ts'
import { readFreeSpace } from './free-space.ts'

/** What the disk has room for. */
export function createDiskSpaceService(backend: Backend): Service {
  return {
    handlers: {
      async get_disk_preflight({ projectId }) {
        const { documents } = backend.database
        const settings = readSettings(documents)
        const parent = settings.gitWorktreeParentDirectory || backend.folder
        const { tier, freeBytes } = await readFreeSpace(parent, settings)
        return {
          tier,
          belowWarn: tier !== 'ok',
          freeBytes,
          reclaimableBytes: 0,
          runningTasks: 0,
          cargoProject: existsSync(join(findProject(documents, projectId).path, 'Cargo.toml')),
          itemIds: [],
        }
      },
    },
  }
}
