import type { TerminalSize } from '@shared/contract/terminals.ts'
import type { Client } from '../clients.ts'
import { PacedOutput, type BusyPanes, type SendOutput } from './paced-output.ts'

interface View extends TerminalSize {
  paneId: string
  /** Counts up with each change of a view's size, so that the highest belongs to the view that was resized last. */
  sizedAt: number
}
/** The output of one pane, as it is sent to one page. */
export interface PaneStream {
  readonly pace: PacedOutput
  /** Revision of the shell's blocks that the page knows. */
  toldBlocks: number | undefined
}
class TerminalPage {
  paneIds = new Set<string>()
  runtimeKeys: ReadonlySet<string> = new Set()
  readonly views = new Map<string, View>()
  readonly streams = new Map<string, PaneStream>()
  readonly busyPanes: BusyPanes = new Map()

  wants(paneId: string, key: string): boolean {
    return this.paneIds.has(paneId) || this.runtimeKeys.has(key)
  }
}

/**
 * Knows which terminals each page (window or phone) shows. Each page gets the output separately, so that a slow one doesn't delay
 * others.
 */
export class TerminalPages {
  private readonly pages = new Map<Client, TerminalPage>()
  private sizings = 0

  constructor(
    private readonly send: (client: Client, paneId: string, ...output: Parameters<SendOutput>) => void,
  ) {}

  get hasDevices(): boolean {
    return [...this.pages.keys()].some(({ device }) => device !== null)
  }
  of(client: Client): TerminalPage {
    let page = this.pages.get(client)
    if (!page) this.pages.set(client, (page = new TerminalPage()))
    return page
  }
  /** Forgets a page that was closed. Returns the panes that it showed. */
  drop(client: Client): string[] {
    const views = [...this.of(client).views.values()]
    this.pages.delete(client)
    return views.map(({ paneId }) => paneId)
  }

  streamOf(client: Client, paneId: string): PaneStream {
    const { busyPanes, streams } = this.of(client)
    let stream = streams.get(paneId)
    if (!stream) {
      const pace = new PacedOutput((...output) => this.send(client, paneId, ...output), busyPanes)
      streams.set(paneId, (stream = { pace, toldBlocks: undefined }))
    }
    return stream
  }
  wantedStreams(paneId: string, key: string): PaneStream[] {
    return [...this.pages].flatMap(([client, page]) =>
      page.wants(paneId, key) ? this.streamOf(client, paneId) : [],
    )
  }
  listStreams(paneId: string): PaneStream[] {
    return [...this.pages.values()].flatMap(({ streams }) => streams.get(paneId) ?? [])
  }
  /** Ends the streams of a pane, because it shows another terminal now. */
  endStreams(paneId: string): void {
    for (const { streams } of this.pages.values()) streams.delete(paneId)
  }

  isOpen(client: Client, viewId: string, paneId: string): boolean {
    return this.pages.get(client)?.views.get(viewId)?.paneId === paneId
  }
  show(client: Client, viewId: string, paneId: string, { cols, rows }: TerminalSize): void {
    const page = this.of(client)
    page.views.set(viewId, { paneId, cols, rows, sizedAt: ++this.sizings })
    // The pane is added here, because a page may show a terminal before it reports which panes it wants.
    page.paneIds.add(paneId)
  }
  /** Forgets a view that was closed. Returns the pane that it showed. */
  close(client: Client, viewId: string): string | undefined {
    const views = this.pages.get(client)?.views
    const paneId = views?.get(viewId)?.paneId
    views?.delete(viewId)
    return paneId
  }

  /**
   * Returns the size for the terminal in these panes: that of the view which was resized last. A paired device, such as a phone,
   * only decides if the desktop window doesn't show the terminal.
   */
  findSize(paneIds: readonly string[]): TerminalSize | undefined {
    const shown = this.listViews(paneIds)
    const own = shown.filter(({ client }) => client.device === null)
    const views = (own.length ? own : shown).map(({ view }) => view)
    return views.toSorted((one, other) => other.sizedAt - one.sizedAt)[0]
  }
  /**
   * Tells if this view answers the program's queries to the terminal. Every view could, but the program expects a single answer.
   */
  isAnswering(client: Client, viewId: string, paneIds: readonly string[]): boolean {
    const shown = this.listViews(paneIds)
    const first = shown.find(one => one.client.device === null) ?? shown[0]
    return first?.client === client && first.viewId === viewId
  }
  private listViews(paneIds: readonly string[]): { client: Client; viewId: string; view: View }[] {
    return [...this.pages].flatMap(([client, { views }]) =>
      [...views].flatMap(([viewId, view]) => (paneIds.includes(view.paneId) ? { client, viewId, view } : [])),
    )
  }
}
