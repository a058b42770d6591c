/*
 * Keeps a list of events and a set of notification rules for each installation, each as one
 * document in the database. A reported event is checked against the schema and the extension's
 * manifest, compared with the stored one of the same id and project, and written back with the
 * whole list. Each write emits `extensions:inbox-changed`. Only the times for the limit per minute
 * are held in memory, so they start empty with a new instance.
 */
import { z } from 'zod'
import type {
  ExtensionInboxOccurrence,
  ExtensionNotificationMode,
  ExtensionNotificationRuleSet,
} from '@shared/extensions/inbox.ts'
import type { Backend } from '../../service.ts'
import type { ActiveExtension, StoredExtension } from '../installations/stored-extension.ts'

const EVENTS = 'extension-events'
const RULES = 'extension-rules'
/**
 * Holds per installation. Beyond it, the events that were stored longest ago are dropped.
 */
const MAX_EVENTS = 100
/** How many events an extension may report in a minute. More are refused. */
const MAX_A_MINUTE = 30

const id = z.string().min(1).max(200)
/**
 * Defaults are filled in here, so leaving out `urgency` and sending `update` count as the same
 * state later. A title of blanks fails, because it is trimmed before its length is checked.
 */
const event = z.object({
  kind: id,
  id,
  urgency: z.enum(['needsYou', 'update']).default('update'),
  title: z.string().trim().min(1).max(300),
  subtitle: z.string().max(300).default(''),
  projectId: id.nullish(),
  paneId: id.nullish(),
  linkId: id.nullish(),
})

type Modes = Record<string, ExtensionNotificationMode>
/**
 * `projects` has the modes by project id, and in each `Modes` the key is the id of an event kind.
 * `revision` grows by one with each change.
 */
interface StoredRules {
  revision: number
  global: Modes
  projects: Record<string, Modes>
}
const NO_RULES: StoredRules = { revision: 0, global: {}, projects: {} }

/** Events that extensions report, and the person's rules for being notified about them. */
export class ExtensionInbox {
  private readonly toldAt = new Map<string, number[]>()

  constructor(private readonly backend: Pick<Backend, 'database' | 'emit'>) {}

  list(extensions: readonly StoredExtension[]): ExtensionInboxOccurrence[] {
    return extensions.flatMap(({ installationId }) => this.eventsOf(installationId))
  }
  /**
   * Stores an event or replaces the earlier one. Throws before anything is written if the data,
   * the kind or the pane doesn't fit, or if there were too many events.
   */
  tell({ active: { manifest }, extensionId, installationId }: ActiveExtension, given: unknown): void {
    const parsed = event.safeParse(given)
    const kind = manifest.eventKinds.find(one => one.id === parsed.data?.kind)
    if (!parsed.success || !kind) throw new Error('InvalidArguments')
    const { linkId, ...told } = parsed.data
    if (told.paneId && !manifest.panes.some(pane => pane.id === told.paneId))
      throw new Error('PaneNotDeclared')
    const all = this.eventsOf(installationId)
    const projectId = told.projectId ?? null
    // The same id in two projects makes two events. A missing project counts as null.
    const before = all.find(one => one.sourceId === told.id && one.projectId === projectId)
    // Sequence and time are taken from the stored event, so that the comparison below sees only
    // real changes. It compares JSON texts, so the order of these properties matters, too.
    const next: ExtensionInboxOccurrence = {
      installationId,
      extensionId,
      extensionName: manifest.title,
      projectId,
      sourceId: told.id,
      occurrenceId: told.id,
      sequence: before?.sequence ?? 0,
      eventKind: kind.id,
      eventLabel: kind.label,
      urgency: told.urgency,
      title: told.title,
      subtitle: told.subtitle,
      paneId: told.paneId ?? manifest.panes[0]?.id ?? null,
      ...(linkId && { linkId }),
      atMs: before?.atMs ?? Date.now(),
    }
    // The event is ignored if nothing has changed, because extensions report the same state again and again.
    if (before && JSON.stringify(before) === JSON.stringify(next)) return
    // Comes after the comparison, so that repeated reports don't use up the limit, and before the
    // write, so that a refused event isn't stored.
    this.countTold(installationId)
    const changed = { ...next, sequence: before ? before.sequence + 1 : 0, atMs: Date.now() }
    // A changed event moves to the end. With 100 stored events, a new one makes 101, and the first
    // is cut off.
    this.put(installationId, [...all.filter(one => one !== before), changed].slice(-MAX_EVENTS))
  }
  /**
   * Removes the event from all projects in which it was reported. With an unknown id nothing is
   * written or emitted.
   */
  withdraw(installationId: string, sourceId: unknown): void {
    const all = this.eventsOf(installationId)
    const rest = all.filter(one => one.sourceId !== sourceId)
    if (rest.length < all.length) this.put(installationId, rest)
  }

  /**
   * Leaves out extensions that aren't active or declare no event kinds. An entry has `global` or
   * `project` only where a mode is set, so a missing one means that nothing was chosen there.
   */
  rules(extensions: readonly StoredExtension[], projectId: string | null): ExtensionNotificationRuleSet[] {
    return extensions.flatMap(({ active, installationId }) => {
      if (!active?.manifest.eventKinds.length) return []
      const { global, projects, revision } = this.rulesOf(installationId)
      const own = projectId === null ? undefined : projects[projectId]
      const entries = active.manifest.eventKinds.map(({ id: eventKind, label: eventLabel }) => ({
        eventKind,
        eventLabel,
        ...(global[eventKind] && { global: global[eventKind] }),
        ...(own?.[eventKind] && { project: own[eventKind] }),
      }))
      return [{ installationId, extensionName: active.manifest.title, revision, entries }]
    })
  }
  /**
   * Sets the mode of an event kind for a project, or for all with null. The caller passes the
   * revision it has read: if two read 4, the first stores 5, and the second is refused instead of
   * overwriting that.
   */
  setRule(
    installationId: string,
    eventKind: string,
    projectId: string | null,
    mode: ExtensionNotificationMode,
    expectedRevision: number,
  ): void {
    const rules = this.rulesOf(installationId)
    if (rules.revision !== expectedRevision) throw new Error('These rules were changed elsewhere.')
    const change = (modes: Modes = {}): Modes => {
      const { [eventKind]: _, ...rest } = modes
      // Inheriting is stored as the absence of an entry.
      return mode === 'inherit' ? rest : { ...rest, [eventKind]: mode }
    }
    const next: StoredRules =
      projectId === null
        ? { ...rules, global: change(rules.global) }
        : { ...rules, projects: { ...rules.projects, [projectId]: change(rules.projects[projectId]) } }
    const stored = { ...next, revision: rules.revision + 1 }
    this.backend.database.documents.put(RULES, installationId, stored)
    this.backend.emit('extensions:inbox-changed', null)
  }
  forget(installationId: string): void {
    this.toldAt.delete(installationId)
    for (const kind of [EVENTS, RULES]) this.backend.database.documents.delete(kind, installationId)
    this.backend.emit('extensions:inbox-changed', null)
  }

  private eventsOf(installationId: string): ExtensionInboxOccurrence[] {
    return this.backend.database.documents.get(EVENTS, installationId) ?? []
  }
  private rulesOf(installationId: string): StoredRules {
    return this.backend.database.documents.get(RULES, installationId) ?? NO_RULES
  }
  private put(installationId: string, events: ExtensionInboxOccurrence[]): void {
    this.backend.database.documents.put(EVENTS, installationId, events)
    this.backend.emit('extensions:inbox-changed', null)
  }
  /**
   * Counts over the last 60 seconds, not per clock minute. Refused events aren't recorded, so
   * trying again doesn't lengthen the wait: after 30 events at once, the next is accepted 60
   * seconds later.
   */
  private countTold(installationId: string): void {
    const now = Date.now()
    const lately = (this.toldAt.get(installationId) ?? []).filter(at => now - at < 60_000)
    if (lately.length >= MAX_A_MINUTE) throw new Error('TooManyEvents')
    this.toldAt.set(installationId, [...lately, now])
  }
}
