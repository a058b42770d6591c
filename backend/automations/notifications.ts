import { createHash } from 'node:crypto'
import type { Automation, AutomationNotification } from '@shared/automations/records.ts'
import type { Backend } from '../service.ts'
import { isNews } from './run-records.ts'

const KIND = 'automation-notification'
const MAX_KEPT = 100
const MAX_ALIKE = 10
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
/** Deletes outdated notifications, and sends the remaining ones to the page. */
function tidy(backend: Backend, isOutdated: (notification: AutomationNotification) => boolean): void {
  const { documents } = backend.database
  const kept = new Set(listNotifications(backend).flatMap(one => (isOutdated(one) ? [] : one.id)))
  for (const { id } of documents.list<AutomationNotification>(KIND))
    if (!kept.has(id)) documents.delete(KIND, id)
  backend.emit('automation:notifications:changed', { notifications: listNotifications(backend) })
}

/**
 * Name of the notification about an automation's state, for example that its last run has failed. A new one replaces the former.
 */
export const STATE = 'state'
const idOf = ({ id }: Pick<Automation, 'id'>, name: string) => `${id}:${name}`

/** Tells the person something about a run. It also stays in the inbox, because nobody may be there to see it. */
export function notifyOfRun(
  backend: Backend,
  automation: Pick<Automation, 'id'>,
  told: Told,
  // A notification with the same text replaces the former one.
  name = createHash('sha256').update(`${told.title}\n${told.body}`).digest('hex'),
): void {
  const automationId = automation.id
  backend.emit('automation:notification', {
    ...told,
    automationId,
    ...(name === STATE && { isState: true }),
  })
  const [title, body] = [told.title, told.body].map(text => text.slice(0, MAX_TEXT)) as [string, string]
  const id = idOf(automation, name)
  backend.database.documents.put(KIND, id, { ...told, title, body, automationId, id, atMs: Date.now() })
  // An automation keeps only the latest notifications with the same title, so that a frequent one doesn't push out all others.
  const alike = listNotifications(backend).filter(
    one => one.automationId === automationId && one.title === title,
  )
  const older = new Set(alike.slice(MAX_ALIKE).map(one => one.id))
  tidy(backend, one => older.has(one.id))
}
/**
 * Removes the notification about an automation's state, because it works again. With `executionId`, removes it only if it is about
 * that run: another run may have failed since.
 */
export function withdrawState(
  backend: Backend,
  automation: Pick<Automation, 'id'>,
  executionId?: string,
): void {
  const id = idOf(automation, STATE)
  const told = backend.database.documents.get<AutomationNotification>(KIND, id)
  if (told && (!executionId || told.executionId === executionId)) tidy(backend, one => one.id === id)
}
