/*
 * Turns paths outside of the worktrees into a plan for their deletion, but deletes nothing itself.
 * Each path is looked up in what the scan found, inspected anew by the disk client, and compared
 * with what the person has agreed to. A call without acknowledgements returns what has to be
 * agreed to and no plan. A later call with matching ones hands the steps to `DiskCleanup`, which
 * keeps the plan.
 */
import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type {
  DiskExternalAck,
  DiskExternalDeleteItem,
  DiskExternalDeletePlan,
  DiskHolder,
  DiskSensitivity,
} from '@shared/contract/disk-space.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { getRelativePath } from '@shared/paths.ts'
import { listProjects } from '../workspace/app-data.ts'
import type { Backend } from '../service.ts'
import { isSameHolder, type OutputPlace } from './clean-output.ts'
import type { CleanupStep, DiskCleanup } from './disk-cleanup.ts'
import { diskClient } from '../folders/disk-client.ts'
import type { DiskScan } from './disk-scan.ts'
import { findGitFolder } from '../workspace/git-folder.ts'

interface Known {
  kind: string
  label?: string
  bytes: number
  place: OutputPlace
  /**
   * Needs the person's explicit consent, whereas `blocked` rules out deletion altogether.
   */
  sensitive?: DiskSensitivity
  blocked?: string
}

/**
 * Keeps the path as it is if it can't be resolved, for example because it is gone.
 */
const resolveLinks = (path: string): Promise<string> => realpath(path).catch(() => path)

function describeBlock(holder: DiskHolder): string {
  if (holder.kind === 'guard') return holder.error
  if (holder.kind === 'changedSinceScan') return 'It was changed since the scan. Scan again.'
  return holder.kind === 'unknownItem'
    ? 'The folder is gone.'
    : 'It holds a repository, or files that git knows or does not ignore.'
}
/**
 * The order doesn't matter. The lengths are compared because otherwise consent to one user of a
 * folder would also pass for a folder with two.
 */
const isSameList = (one: readonly DiskHolder[], other: readonly DiskHolder[]) =>
  one.length === other.length && one.every(holder => other.some(known => isSameHolder(holder, known)))

/** Deletes folders outside of the worktrees. Each was found by a scan, and the person has agreed to it. */
export class ExternalCleanup {
  constructor(
    private readonly backend: Backend,
    private readonly scan: DiskScan,
    private readonly cleanup: DiskCleanup,
  ) {}

  /**
   * Looks in the report first, then among the caches. Returns null for a path that neither knows,
   * so that no arbitrary path can be deleted.
   */
  private async find(path: string): Promise<Known | null> {
    const entry = this.scan.report?.unattributed.find(known => known.path === path)
    // A missing `deletable` counts as yes.
    if (entry?.externalKind && entry.deletable !== false) {
      const { blocked, externalKind: kind, label, projectId, sensitivity, uniqueBytes: bytes = 0 } = entry
      const project = listProjects(this.backend.database.documents).find(({ id }) => id === projectId)
      // Without this, a folder whose project is no longer listed would be handled as a Cargo
      // target below.
      if (projectId && !project) return null
      const git = project && findGitFolder(project.path)
      const seen = { newestMs: entry.newestMtimeMs, protect: this.scan.protect }
      // The relative path is taken from the project's path as it is stored, and only the root has
      // its links resolved. If `/home/p` leads to `/data/p`, then `/home/p/out` becomes `out` in
      // `/data/p`.
      const place: OutputPlace = project
        ? {
            ...seen,
            root: await resolveLinks(project.path),
            relativePath: getRelativePath(path, project.path) ?? '',
            mayLieDeeper: true,
            // Folder into which the build output is moved first. Beside the project, the person would see it there, and so would
            // git if the project lies in another repository. So the `.git` folder is used. In a linked worktree `.git` is only a
            // file, and the folder around the worktree is used.
            trash:
              git && !existsSync(join(git, 'HEAD')) ? dirname(dirname(git)) : (git ?? dirname(project.path)),
          }
        : { ...seen, root: path, relativePath: '', isCargoTarget: true }
      // The project's own folder is never build output.
      if (project && !place.relativePath) return null
      return {
        kind,
        ...(label && { label }),
        bytes,
        place,
        ...(sensitivity && { sensitive: sensitivity }),
        ...(blocked && { blocked: blocked.reason }),
      }
    }
    // Caches whose `run` has another mode than `removal` are not offered here.
    const cache = await this.scan.findCache(entry => entry.path === path && entry.run?.mode === 'removal')
    if (!cache) return null
    const { bytes = 0, kind, label, run } = cache.entry
    return {
      kind,
      ...(label && { label }),
      bytes,
      // A link that stands for the cache itself isn't followed, because it would be left over.
      place: {
        root: join(await resolveLinks(dirname(path)), basename(path)),
        relativePath: '',
        protect: this.scan.protect,
      },
      ...(run?.sensitive && { sensitive: { reason: run.sensitive, consequence: '' } }),
    }
  }

  /**
   * `step` is null if the folder is refused. Otherwise it is returned even without consent, and
   * `plan` decides whether it is used.
   */
  private async describe(
    path: string,
    ack: DiskExternalAck | undefined,
  ): Promise<{ item: DiskExternalDeleteItem; step: CleanupStep | null; files: number }> {
    const known = await this.find(path)
    const pattern = this.scan.findProtection(path)
    // Also filled for an unknown path, so that a refusal can be shown like any other item.
    const base = {
      path,
      kind: known?.kind ?? 'unknown',
      ...(known?.label && { label: known.label }),
      bytes: known?.bytes ?? 0,
    }
    // `ready: false` also withholds the plan for all other paths of the same request.
    const refuse = (message: string) => ({
      item: {
        ...base,
        entries: [],
        refusal: { message },
        needsToken: false,
        needs: { inUse: [] },
        ready: false,
      },
      step: null,
      files: 0,
    })
    if (!known) return refuse('Orvo does not know this folder. Scan again.')
    if (pattern) return refuse(`The settings protect ${pattern}.`)
    if (known.blocked) return refuse(known.blocked)
    // An error becomes a text and then a refusal of this folder. If it were thrown, the
    // `Promise.all` in `plan` would fail for the other folders too.
    const found = await diskClient
      .run('inspectOutput', known.place)
      .catch((error: unknown) => toErrorMessage(error))
    if (typeof found === 'string') return refuse(found)
    if (found.block) return refuse(describeBlock(found.block))
    const { entries, files, uses: inUse } = found
    // Consent has to fit what was found just now. If the person agreed to one program that uses
    // the folder and a second has started since, the item isn't ready and shows both.
    const ready =
      !!ack?.needsToken && ack.sensitive === !!known.sensitive && isSameList(ack.inUseReasons, inUse)
    const needs = { inUse, ...(known.sensitive && { sensitive: known.sensitive }) }
    const resolvedPath = join(known.place.root, known.place.relativePath)
    // `agreed` holds the current users. A step is only used if the item is ready, so these are the
    // ones that the person accepted.
    return {
      item: { ...base, resolvedPath, entries, needsToken: true, needs, ready },
      step: {
        action: { kind: 'removeOutput', path: resolvedPath, bytes: known.bytes },
        worktree: null,
        relativePath: '',
        place: { ...known.place, agreed: inUse },
      },
      files,
    }
  }

  async plan(paths: readonly string[], acks: readonly DiskExternalAck[]): Promise<DiskExternalDeletePlan> {
    // A path that is given twice is handled once, or its files would be counted twice and it would
    // get two steps.
    const found = await Promise.all(
      [...new Set(paths)].map(path =>
        this.describe(
          path,
          acks.find(ack => ack.path === path),
        ),
      ),
    )
    const items = found.map(({ item }) => item)
    const steps = found.flatMap(({ step }) => step ?? [])
    // `every` is true for an empty list, so the length is checked too. If two of three folders are
    // ready, there is no plan at all.
    const isReady = items.length > 0 && items.every(({ ready }) => ready)
    const fileCount = found.reduce((sum, { files }) => sum + files, 0)
    return { items, plan: isReady ? this.cleanup.keepPlan(steps, fileCount) : null }
  }
}
