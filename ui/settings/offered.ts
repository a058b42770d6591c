import { shallowRef } from 'vue'
import { isLocallyHandledShortcut } from './shortcuts/shortcut-commands.ts'

/**
 * The account page isn't offered, because its online service doesn't exist. Stored settings and links may still contain its name.
 */
const MISSING_PAGE = 'account'

const handledCommands = shallowRef<ReadonlySet<string>>(new Set())
export function offerCommands(ids: readonly string[]): void {
  handledCommands.value = new Set(ids)
}

/** Whether a settings page or command is available in this application. */
export function isOffered(kind: 'page' | 'command', id: string): boolean {
  if (kind === 'page') return id !== MISSING_PAGE
  return isLocallyHandledShortcut(id) || handledCommands.value.has(id)
}
