export const APP_LINK_SCHEME = 'orvo'
export const APP_LINK_PREFIX = `${APP_LINK_SCHEME}:`

/** A place in the application that an `orvo:` address leads to. */
export type AppLink =
  | { kind: 'settings'; field: string }
  | { kind: 'project'; projectId: string }
  | { kind: 'thread'; threadId: string }
  | { kind: 'task'; projectId: string; number: number }
  | { kind: 'automation'; automationId: string }

const LINK = /^orvo:\/\/([^/]+)\/([^?#%\s]+)$/i
const SETTINGS_FIELD = /^[a-z][a-z\d-]*\.[\w.-]+$/
const ID = /^[a-z\d][\w-]*$/i
const TASK_NUMBER = /^[1-9]\d*$/

/** Reads an application link; null if it isn't valid. Anyone can write such a link, so it is checked strictly. */
export function parseAppLink(text: string): AppLink | null {
  const [, kind, path = ''] = LINK.exec(text.trim()) ?? []
  if (kind === 'settings') return SETTINGS_FIELD.test(path) ? { kind, field: path } : null
  const [id = '', second, ...rest] = path.split('/')
  if (!ID.test(id) || rest.length) return null
  if (kind === 'task') {
    const number = TASK_NUMBER.test(second ?? '') ? Number(second) : 0
    return number && Number.isSafeInteger(number) ? { kind, projectId: id, number } : null
  }
  if (second !== undefined) return null
  switch (kind) {
    case 'project':
      return { kind, projectId: id }
    case 'thread':
      return { kind, threadId: id }
    case 'automation':
      return { kind, automationId: id }
    default:
      return null
  }
}

/** Whether a text begins like an application link, valid or not. */
export function isAppLink(text: string): boolean {
  return text.trim().toLowerCase().startsWith(APP_LINK_PREFIX)
}
function buildAppLink(link: AppLink): string {
  switch (link.kind) {
    case 'settings':
      return `orvo://settings/${link.field}`
    case 'project':
      return `orvo://project/${link.projectId}`
    case 'thread':
      return `orvo://thread/${link.threadId}`
    case 'task':
      return `orvo://task/${link.projectId}/${link.number}`
    case 'automation':
      return `orvo://automation/${link.automationId}`
  }
}
export function buildSettingsLink(field: string): string {
  return buildAppLink({ kind: 'settings', field })
}

/** Finds application links in a text. `parseAppLink` tells whether each is valid. */
export const appLinkPattern = /orvo:\/\/(?:settings|project|thread|task|automation)\/[\w./-]*[a-zA-Z\d_]/g
