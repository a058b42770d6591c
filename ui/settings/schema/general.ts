/*
 * Builds the schema entries for updates and for general behavior. `updates` is a separate group
 * with one nested object, whose default comes from running its own normalizer on null. In
 * `general`, most entries use the rule helpers, and some name other sections, such as 'labs' or
 * 'threads', so the group an entry is in doesn't decide its section.
 */
import type { UpdateSettings } from '@shared/settings/app-settings.ts'
import { clampRoundedInt, isPlainRecord, mapRecord, trimmedText } from '@shared/value-coercers.ts'
import { defaultExplorerTreeLayout, normalizeExplorerTreeLayout } from '@/model/explorer/explorer-trees.ts'
import { choice, clamped, isKeptProject, off, on, unchecked } from '../rules.ts'
import type { SettingsEntries } from '../schema-engine.ts'
import {
  ARTIFACT_OPEN_MODE_OPTIONS,
  EXPLORER_AUTO_REVEAL_OPTIONS,
  GLANCE_PROMOTE_TARGETS,
  valuesOf,
  windowControlStyleOptions,
  windowControlsVisibilityOptions,
} from '../setting-options.ts'
import { cloneGlobalVariables, normalizeGlobalVariables } from '../values/global-variables.ts'

const section = 'general'

/**
 * Repairs each field by itself, so one bad field doesn't discard the others. It also has to give a
 * complete result for null, because the default is made that way.
 */
function normalizeUpdateSettings(raw: unknown): UpdateSettings {
  // Anything but a plain record is read as an empty one, which leaves all fields undefined.
  const { enabled, provider, url, owner, repo, checkIntervalHours } = isPlainRecord(raw) ? raw : {}
  // `enabled` is off only for an exact false, so a missing value means on. An unknown provider
  // becomes 'official'. The interval's limits are 1 and 168 hours, which is one week, and 4 is
  // used if `clampRoundedInt` returns null or undefined.
  return {
    enabled: enabled !== false,
    provider: provider === 'generic' || provider === 'github' ? provider : 'official',
    url: trimmedText(url),
    owner: trimmedText(owner),
    repo: trimmedText(repo),
    checkIntervalHours: clampRoundedInt(checkIntervalHours, [1, 168]) ?? 4,
  }
}

export const updates = {
  updates: { default: normalizeUpdateSettings(null), section: 'updates', normalize: normalizeUpdateSettings },
} satisfies Partial<SettingsEntries>

/**
 * `inactiveTabCacheSize` has no upper limit and is rounded on submit, so 4.6 is submitted as 5.
 */
export const general = {
  launchAtLogin: off(section, { portability: 'machine', remoteWritable: false }),
  autoRescanProjectScripts: on(section, { remoteWritable: false }),
  projectAutoRescanOverrides: {
    default: {},
    section,
    // The type check matters because false is a real override and must not be treated like a
    // missing one. `isKeptProject` needs the context to judge the project id, and a rejected pair
    // yields undefined.
    normalize: (raw, _, context) =>
      mapRecord(raw, (value, id) =>
        typeof value === 'boolean' && isKeptProject(id, context, false) ? value : undefined,
      ),
    portability: 'machine',
    remoteWritable: false,
  },
  glanceEnabled: on(section),
  glanceByDefault: off(section),
  glancePromoteTarget: choice(section, valuesOf(GLANCE_PROMOTE_TARGETS)),
  explorerDefaultVisibleItems: unchecked(section, 10),
  explorerAutoReveal: choice(section, valuesOf(EXPLORER_AUTO_REVEAL_OPTIONS), 'on'),
  artifactOpenMode: choice(section, valuesOf(ARTIFACT_OPEN_MODE_OPTIONS)),
  libraryRecentArtifactCount: clamped(section, 5, 0, 20),
  explorerPanelLayout: {
    default: defaultExplorerTreeLayout(),
    section,
    normalize: normalizeExplorerTreeLayout,
  },
  aiMaxRecentThreads: unchecked('threads', 5),
  globalVariables: {
    default: [],
    section: 'global-variables',
    normalize: normalizeGlobalVariables,
    submit: normalizeGlobalVariables,
    clone: cloneGlobalVariables,
    portability: 'secret',
  },
  windowControlMode: choice('labs', valuesOf(windowControlStyleOptions), 'auto', {
    portability: 'machine',
  }),
  windowControlVisibility: choice('labs', valuesOf(windowControlsVisibilityOptions), 'auto', {
    portability: 'machine',
  }),
  inactiveTabCacheSize: clamped('labs', 4, 0, Infinity, { submit: Math.round }),
} satisfies Partial<SettingsEntries>
