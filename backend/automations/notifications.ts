import type { Automation, AutomationNotification } from '@shared/automations/records.ts'
import type { Backend } from '../service.ts'
import { isNews } from './run-records.ts'

const KIND = 'automation-notification'
const MAX_KEPT = 100
/** Only the beginning of longer texts is kept, as they may be the whole output of a command. Their run has the rest. */
const MAX_TEXT = 1000

type Told = Omit<AutomationNotification, 'atMs' | 'automationId' | 'id'>

/** Returns what automations have reported within the last days, the newest first. */
export function listNotifications({ database: { documents } }: Backend): AutomationNotification[] {
  return documents
    .list<AutomationNotification>(KIND)
    .filter(({ atMs }) => isNews(atMs))
    .toSorted((one, other) => other.atMs - one.atMs)
    .slice(0, MAX_KEPT)
}
function keep(backend: Backend, notification: AutomationNotification): void {
  const { documents } = backend.database
  documents.put(KIND, notification.id, notification)
  const kept = new Set(listNotifications(backend).map(({ id }) => id))
  for (const { id } of documents.list<AutomationNotification>(KIND))
    if (!kept.has(id)) documents.delete(KIND, id)
}

/** Tells the person something about a run. It also stays in the inbox, because nobody may be there to see it. */
export function notifyOfRun(
  backend: Backend,
  { id: automationId }: Pick<Automation, 'id'>,
  told: Told,
): void {
  backend.emit('automation:notification', { ...told, automationId })
  const [title, body] = [told.title, told.body].map(text => text.slice(0, MAX_TEXT)) as [string, string]
  // A notification replaces the former one with the same title, so that a frequent one doesn't push out all others.
  keep(backend, { ...told, title, body, automationId, id: `${automationId}:${title}`, atMs: Date.now() })
  backend.emit('automation:notifications:changed', { notifications: listNotifications(backend) })
}
