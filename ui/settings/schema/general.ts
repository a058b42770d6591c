import type { UpdateSettings } from '@shared/settings/app-settings.ts'
import { clampRoundedInt, isPlainRecord, mapRecord } from '@shared/value-coercers.ts'
import { defaultExplorerTreeLayout, normalizeExplorerTreeLayout } from '@/model/explorer/explorer-trees.ts'
import { choice, clamped, isKeptProject, off, on, unchecked } from '../rules.ts'
import type { SettingsEntries } from '../schema-engine.ts'
import { normalizeGlobalVariables } from '../values/global-variables.ts'

const section = 'general'

export function normalizeUpdateSettings(raw: unknown): UpdateSettings {
  const { enabled, provider, url, owner, repo, checkIntervalHours } = isPlainRecord(raw) ? raw : {}
  const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
  return {
    enabled: enabled !== false,
    provider: provider === 'generic' || provider === 'github' ? provider : 'official',
    url: trimmed(url),
    owner: trimmed(owner),
    repo: trimmed(repo),
    checkIntervalHours: clampRoundedInt(checkIntervalHours, [1, 168]) ?? 4,
  }
}

export const updates = {
  updates: { default: normalizeUpdateSettings(null), section: 'updates', normalize: normalizeUpdateSettings },
} satisfies Partial<SettingsEntries>

export const general = {
  launchAtLogin: off(section, { portability: 'machine', remoteWritable: false }),
  autoRescanProjectScripts: on(section, { remoteWritable: false }),
  projectAutoRescanOverrides: {
    default: {},
    section,
    normalize: (raw, _, context) =>
      mapRecord(raw, (value, id) =>
        typeof value === 'boolean' && isKeptProject(id, context, false) ? value : undefined,
      ),
    portability: 'machine',
    remoteWritable: false,
  },
  glanceEnabled: on(section),
  glanceByDefault: off(section),
  glancePromoteTarget: choice(section, ['newWorkspace', 'currentWorkspace']),
  explorerDefaultVisibleItems: unchecked(section, 10),
  explorerAutoReveal: choice(section, ['off', 'on', 'switch-tab'], 'on'),
  artifactOpenMode: choice(section, ['split', 'tab']),
  libraryRecentArtifactCount: clamped(section, 5, 0, 20),
  explorerPanelLayout: {
    default: defaultExplorerTreeLayout(),
    section,
    normalize: raw => normalizeExplorerTreeLayout(raw),
  },
  aiMaxRecentThreads: unchecked('threads', 5),
  globalVariables: {
    default: [],
    section: 'global-variables',
    normalize: normalizeGlobalVariables,
    submit: normalizeGlobalVariables,
    clone: normalizeGlobalVariables,
    portability: 'secret',
  },
  windowControlMode: choice('labs', ['auto', 'macos', 'gnome', 'windows'], 'auto', {
    portability: 'machine',
  }),
  windowControlVisibility: choice('labs', ['auto', 'all', 'close-only'], 'auto', { portability: 'machine' }),
  inactiveTabCacheSize: clamped('labs', 4, 0, Infinity, { submit: Math.round }),
} satisfies Partial<SettingsEntries>
