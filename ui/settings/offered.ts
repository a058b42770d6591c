import { shallowRef } from 'vue'
import { isLocallyHandledShortcut } from './shortcuts/shortcut-commands.ts'

/** It is of use only with a service elsewhere. Stored settings, files and links may still name it. */
const MISSING_PAGE = 'account'

/** The commands that something acts on, whoever presses their key. */
const handledCommands = shallowRef<ReadonlySet<string>>(new Set())
export function offerCommands(ids: readonly string[]): void {
  handledCommands.value = new Set(ids)
}

/** Whether a person meets this here at all: a page of the settings, or a command. */
export function isOffered(kind: 'page' | 'command', id: string): boolean {
  if (kind === 'page') return id !== MISSING_PAGE
  return isLocallyHandledShortcut(id) || handledCommands.value.has(id)
}
