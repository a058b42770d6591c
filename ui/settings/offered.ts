import { shallowRef } from 'vue'
import { getShortcutScope, isLocallyHandledShortcut } from './shortcuts/shortcut-commands.ts'
import type { ShortcutScopeName } from './shortcuts/shortcut-scopes.ts'

interface Missing {
  /** Rows of the settings, by the id of their field. */
  settings?: readonly string[]
  /** Pages of the settings, by the value of their tab. */
  pages?: readonly string[]
  /** Scopes that no part of the page marks, so that nobody there hears a key. */
  scopes?: readonly ShortcutScopeName[]
  /** Commands that act on something which isn't there yet. */
  commands?: readonly string[]
}

/**
 * What this version doesn't have, so that no switch, key or row does nothing. All of it is still known by name to stored
 * settings, files and links. A feature that comes takes its line away.
 */
const MISSING: Readonly<Record<string, Missing>> = {
  sharedCargoTarget: { settings: ['disk-space.shared-cargo-target'] },
  account: { pages: ['account'] },
}

const missing = (kind: keyof Missing) =>
  new Set<string>(Object.values(MISSING).flatMap(one => one[kind] ?? []))
const missingSettings = missing('settings')
const missingPages = missing('pages')
const missingScopes = missing('scopes')
const missingCommands = missing('commands')

/** The commands that something acts on, whoever presses their key. */
const handledCommands = shallowRef<ReadonlySet<string>>(new Set())
export function offerCommands(ids: readonly string[]): void {
  handledCommands.value = new Set(ids)
}

/** Whether a person meets this here at all: a row or a page of the settings by its id, or a command. */
export function isOffered(kind: 'setting' | 'page' | 'command', id: string): boolean {
  if (kind === 'setting') return !missingSettings.has(id)
  if (kind === 'page') return !missingPages.has(id)
  if (missingCommands.has(id)) return false
  const isHeardWhereItIs = isLocallyHandledShortcut(id) && !missingScopes.has(getShortcutScope(id) ?? '')
  return isHeardWhereItIs || handledCommands.value.has(id)
}
