/*
 * Builds the schema entries for the look and layout of the window. Most come from the rule
 * helpers, with accepted values taken from the same option tables that `setting-options.ts`
 * exports, so the two can't drift apart. Where a change needs an extra effect, `onChange` holds
 * only its name; nothing here runs it.
 */
import { ENVIRONMENTS_UI_OPTIONS } from '@shared/project-envs.ts'
import type { SettingsEntries } from '../schema-engine.ts'
import { normalizeIdList } from '@/model/app/lists.ts'
import {
  DEFAULT_NEUTRAL_TONE,
  DEFAULT_PRIMARY_COLOR,
  normalizeNeutralTone,
  normalizePrimaryColorChoice,
} from '@/model/app/colors/theme-palettes.ts'
import { DEFAULT_STATUS_COLORS, normalizeStatusColors } from '@/model/settings/status-colors.ts'
import { normalizeInterfaceZoom } from '../interface-zoom.ts'
import { choice, clamped, off, on } from '../rules.ts'
import {
  colorSchemeValues,
  pinnedRailNarrowBehaviorOptions,
  pinnedRailSideOptions,
  sideOptions,
  statusIconStyleOptions,
  tabStripPositionOptions,
  valuesOf,
  windowTextureOpacityRange,
} from '../setting-options.ts'

/**
 * Must be named `section`, because the entries below use it as a shorthand property.
 */
const section = 'appearance'

/**
 * In `clamped`, the default comes before the limits: `inactivePaneOpacity` starts at 70 within 0
 * to 100, and the spread range supplies both limits after the 8. `statusColors` copies its
 * default, so the entry doesn't share the imported object. `brandMigration` gives 1 for every
 * input.
 */
export const appearance = {
  environmentsUi: choice(section, valuesOf(ENVIRONMENTS_UI_OPTIONS), 'explorer'),
  primaryColor: {
    default: DEFAULT_PRIMARY_COLOR,
    section,
    // The wrapper passes on only the raw value, not the fallback and context that `normalize` can
    // also receive.
    normalize: raw => normalizePrimaryColorChoice(raw),
    onChange: 'apply-primary-color',
  },
  neutralTone: {
    default: DEFAULT_NEUTRAL_TONE,
    section,
    normalize: raw => normalizeNeutralTone(raw),
    onChange: 'apply-neutral-tone',
  },
  windowTextureOpacity: clamped(section, 8, ...windowTextureOpacityRange),
  brandMigration: { default: 1, section, normalize: () => 1 },
  colorScheme: choice(section, colorSchemeValues, 'system', {
    remoteWritable: false,
    onChange: 'apply-color-scheme',
  }),
  aiGenerationAnimationsEnabled: on(section),
  statusColors: {
    default: { ...DEFAULT_STATUS_COLORS },
    section,
    normalize: normalizeStatusColors,
  },
  statusIconStyle: choice(section, valuesOf(statusIconStyleOptions)),
  tabStripPosition: choice(section, valuesOf(tabStripPositionOptions)),
  spacesFilterTabs: on(section),
  inactivePaneOpacity: clamped(section, 70, 0, 100),
  animateActivePaneBorder: on(section),
  explorerSide: choice(section, valuesOf(sideOptions)),
  railButtonsHidden: { default: [], section, normalize: normalizeIdList },
  projectRailSide: choice(section, valuesOf(sideOptions)),
  pinnedRailSide: choice(section, valuesOf(pinnedRailSideOptions)),
  pinnedRailNarrowBehavior: choice(section, valuesOf(pinnedRailNarrowBehaviorOptions)),
  tabRailCollapsed: off(section),
  interfaceZoom: {
    default: 1,
    section,
    normalize: raw => normalizeInterfaceZoom(raw),
    // A submitted zoom goes through the same function as a stored one, so both follow the same
    // rules.
    submit: value => normalizeInterfaceZoom(value),
    portability: 'machine',
    onChange: 'apply-interface-zoom',
  },
  dimWindowOnBlur: on(section),
  windowVibrancy: on(section, { portability: 'machine', onChange: 'apply-window-vibrancy' }),
} satisfies Partial<SettingsEntries>
