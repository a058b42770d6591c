/*
 * Keeps the latest builds and deployments that extensions report, and tells its owner when they
 * change. A source is one extension with one channel, and its key connects the rows with the time
 * of the last request. While follow is told that pipelines are wanted, a timer reads the sources,
 * and read shares recent requests. Pages and summaries are made from the stored rows and don't
 * wait for an extension.
 */
import { isDeepStrictEqual } from 'node:util'
import type { PipelineChannel } from '@shared/extensions/permissions.ts'
import type {
  PipelineRow,
  PipelinesPage,
  PipelinesQuery,
  PipelinesSummary,
  UnavailableReason,
} from '@shared/extensions/pipelines.ts'
import type { ExtensionProjectLink } from '@shared/extensions/settings.ts'
import type { ActiveExtension } from '../installations/stored-extension.ts'
import { readRows } from './read-rows.ts'
import { pageOf, summarize } from './summary.ts'

/**
 * Also sets the order of the channels in the summary.
 */
const CHANNELS: readonly PipelineChannel[] = ['ci', 'cd']
/** How often pipelines (builds and deployments) are read while a page shows their buttons. */
const EVERY_MS = 120_000
/** How long an answer is used again. The person may open several views in a row, and each asks. */
const FRESH_MS = 5000

interface Around {
  list: () => readonly ActiveExtension[]
  linksOf: (installationId: string) => readonly ExtensionProjectLink[]
  ask: (
    installationId: string,
    channel: PipelineChannel,
    links: readonly ExtensionProjectLink[],
  ) => Promise<unknown>
  problemOf: (installationId: string) => UnavailableReason | undefined
  changed: (revision: number) => void
}

interface Source {
  extension: ActiveExtension
  channel: PipelineChannel
  key: string
}
/**
 * Stands for one request. Besides its time, the object's identity matters: readAnew only stores an
 * answer while its own object is still the one in the map.
 */
interface Asked {
  at: number
  done: Promise<void>
}

/** Builds and deployments of projects, as extensions have last reported them. */
export class Pipelines {
  private readonly rows = new Map<string, PipelineRow[]>()
  private readonly asked = new Map<string, Asked>()
  private revision = 1
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly around: Around) {}

  /**
   * Can be called again whenever the extensions or the demand change. Drops what belongs to
   * removed sources, then starts or stops the timer. If it already runs, only sources that were
   * never asked are read at once.
   */
  follow(isWanted: boolean): void {
    const known = new Set(this.sources().map(({ key }) => key))
    const gone = [...this.rows.keys()].filter(key => !known.has(key))
    for (const key of gone) this.rows.delete(key)
    for (const key of this.asked.keys()) if (!known.has(key)) this.asked.delete(key)
    if (gone.length) this.tell()
    const isNeeded = isWanted && known.size > 0
    if (isNeeded && !this.timer) {
      this.refreshAll()
      // The timer is unreferenced, so it doesn't keep the process running.
      this.timer = setInterval(() => this.refreshAll(), EVERY_MS).unref()
    } else if (!isNeeded) this.close()
    else for (const source of this.sources()) if (!this.asked.has(source.key)) void this.read(source)
  }
  /** Reads pipelines anew, because the person has changed to which projects they belong. */
  forgetAge(installationId: string): void {
    // Without its entry, a source is read at once even if it was asked less than 5 seconds ago,
    // and an answer still on its way is ignored.
    for (const channel of CHANNELS) this.asked.delete(JSON.stringify([installationId, channel]))
    if (this.timer) this.refreshAll()
  }
  /**
   * Only stops the timer. The rows stay, and follow can start it again because the field is
   * cleared.
   */
  close(): void {
    clearInterval(this.timer)
    this.timer = undefined
  }

  summary(): PipelinesSummary {
    const offered = new Set(this.sources().map(({ channel }) => channel))
    return {
      revision: this.revision,
      channels: CHANNELS.filter(channel => offered.has(channel)).map(channel =>
        summarize(channel, this.rowsOf(channel)),
      ),
    }
  }
  page(query: PipelinesQuery): PipelinesPage {
    return pageOf(this.rowsOf(query.channel), query)
  }
  /**
   * Waits until the sources of the channel are read, but an answer younger than FRESH_MS is used
   * again.
   */
  async refresh(channel: PipelineChannel): Promise<void> {
    await Promise.all(this.sources().flatMap(one => (one.channel === channel ? [this.read(one)] : [])))
  }
  find(rowKey: string): PipelineRow | undefined {
    return [...this.rows.values()].flat().find(row => row.key === rowKey)
  }

  private sources(): Source[] {
    return this.around.list().flatMap(extension =>
      extension.active.manifest.pipelines.map(({ channel }) => ({
        extension,
        channel,
        key: JSON.stringify([extension.installationId, channel]),
      })),
    )
  }
  private rowsOf(channel: PipelineChannel): PipelineRow[] {
    return this.sources().flatMap(one => (one.channel === channel ? (this.rows.get(one.key) ?? []) : []))
  }
  private refreshAll(): void {
    for (const source of this.sources()) void this.read(source)
  }
  /**
   * A request made at 10,000 ms is shared with callers until 14,999 ms, even while it still runs.
   * At 15,000 ms a new one replaces it.
   */
  private read(source: Source): Promise<void> {
    const known = this.asked.get(source.key)
    if (known && performance.now() - known.at < FRESH_MS) return known.done
    const asked: Asked = { at: performance.now(), done: Promise.resolve() }
    // Must be stored before readAnew starts. Without links, that method runs to its end without
    // waiting and already looks for this entry.
    this.asked.set(source.key, asked)
    return (asked.done = this.readAnew(source, asked))
  }
  private async readAnew({ channel, extension, key }: Source, asked: Asked): Promise<void> {
    const { installationId } = extension
    const links = this.around.linksOf(installationId)
    let rows: PipelineRow[]
    try {
      // Without linked projects the extension isn't asked, and the answer counts as empty.
      const told = links.length ? await this.around.ask(installationId, channel, links) : []
      rows = readRows(extension, channel, links, told)
    } catch {
      // If the request or reading its answer fails, the last known rows are kept but marked as
      // stale, with their runs. The rows come from an empty answer for the current links, so rows
      // of projects that are no longer linked don't return.
      const before = new Map(this.rows.get(key)?.map(row => [row.key, row]))
      rows = readRows(extension, channel, links, []).map(row => ({
        ...row,
        ...before.get(row.key),
        runs: (before.get(row.key)?.runs ?? []).map(run => ({ ...run, stale: true })),
        health: 'unavailable',
        unavailableReason: this.around.problemOf(installationId) ?? 'provider',
        stale: true,
      }))
    }
    // The extension was removed meanwhile, or its pipelines belong to other projects now. So the answer is ignored.
    if (this.asked.get(key) !== asked || !this.sources().some(one => one.key === key)) return
    // An equal answer raises no revision, so the owner isn't told about a change that nobody could
    // see.
    if (isDeepStrictEqual(this.rows.get(key), rows)) return
    this.rows.set(key, rows)
    this.tell()
  }
  private tell(): void {
    // Raised before it is passed on: the revision starts at 1, so the first change reports 2.
    this.around.changed(++this.revision)
  }
}
