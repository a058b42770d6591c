/*
 * Builds the schema entries for the terminal and its tunnel, mostly with the rule helpers; the
 * link editor falls back to 'auto' if its id is unknown.
 */
import { isKnownEditorId } from '../setting-options.ts'
import { choice, clamped, off, on, text, unchecked } from '../rules.ts'
import type { SettingsEntries } from '../schema-engine.ts'

const section = 'terminal'

export const terminal = {
  terminalBlocksEnabled: on(section),
  terminalScreenReader: off(section),
  terminalScrollbackLines: clamped(section, 900, 0, Infinity, { submit: Math.round }),
  terminalShellCtrlKeys: on(section),
  terminalCommandHistoryEnabled: on(section),
  terminalCommandHistoryMaxEntries: unchecked(section, 10000),
  terminalCommandHistoryScope: choice(section, ['runtime', 'project', 'global'], 'global'),
  terminalFoldLiveLine: on(section),
  terminalLinkEditor: { default: 'auto', section, normalize: raw => (isKnownEditorId(raw) ? raw : 'auto') },
  cloudflaredExecutablePath: text(section, { portability: 'machine', remoteWritable: false }),
  cloudflareTunnelGracePeriodSeconds: clamped(section, 60, 0, Infinity, {
    // Rounds first and then applies the lower limit: 12.6 becomes 13 and -3 becomes 0. The limit
    // also turns the -0 that rounding -0.4 gives into a plain 0.
    submit: value => Math.max(0, Math.round(value)),
  }),
} satisfies Partial<SettingsEntries>
