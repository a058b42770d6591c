/*
 * Two constant tables tie names to the components of the rail. Views are given as loaders, so that
 * their code is fetched only on a call, whereas the buttons are imported outright and come with
 * this module. Nothing here keeps state or draws anything by itself.
 */
import { type Component, h } from 'vue'
import AiRailButton from '@/components/AiRail/AiRailButton.vue'
import InboxRailTile from '@/components/Inbox/InboxRailTile.vue'
import AiUsageRailSlot from '@/components/AiUsage/AiUsageRailSlot.vue'
import DiskSpaceRailSlot from '@/components/DiskSpace/DiskSpaceRailSlot.vue'
import ExtensionRailSlot from '@/components/ExtensionRail/ExtensionRailSlot.vue'
import PipelineRailSlot from '@/components/PipelinesRail/PipelineRailSlot.vue'
import RemoteControlRailSlot from '@/components/Mobile/Pairing/RemoteControlRailSlot.vue'
import GettingStartedRailButton from '@/components/Onboarding/GettingStartedRailButton.vue'
import SearchRailButton from '@/components/ProjectSpaces/SearchRailButton.vue'
import SettingsRailButton from '@/components/ProjectSpaces/SettingsRailButton.vue'
import type { RailView } from '@/model/explorer/pinned-rail.ts'
import type { RAIL_ITEMS } from '@/model/explorer/rail-items.ts'

/**
 * The shape that a dynamic import of a `.vue` file has: the component is the module's `default`.
 */
type Loader = () => Promise<{ default: Component }>

/** Views for the explorer's column or the shelf, loaded when first shown. */
export const railViews: { readonly [V in RailView]?: Loader } = {
  // The keys are optional, so a `RailView` without a loader still compiles, and whoever looks one
  // up has to expect `undefined`.
  ai: () => import('@/components/AiRail/AiRailPane.vue'),
  gettingStarted: () => import('@/components/Onboarding/GettingStartedPane.vue'),
  extension: () => import('@/components/ExtensionRail/ExtensionRailPanel.vue'),
  pipelines: () => import('@/components/PipelinesRail/PipelinesPanel.vue'),
}

export interface RailButtonEntry {
  /** ID of the button. The person can hide only those listed in `RAIL_ITEMS`. */
  id:
    | (typeof RAIL_ITEMS)[number]['id']
    | 'settings'
    | 'remoteControl'
    | 'aiUsage'
    | 'diskSpace'
    | 'extensionsTop'
    | 'extensionsBottom'
  /**
   * Both places share one array, so a reader has to pick its entries by this value.
   */
  place: 'head' | 'foot'
  component: Component
}
/**
 * An ID need not name a view: `ai` does, but `ci` and `cd` have no entry of their own in
 * `railViews`.
 */
export const railButtons: readonly RailButtonEntry[] = [
  {
    id: 'inbox',
    place: 'head',
    component: InboxRailTile,
  },
  {
    id: 'ai',
    place: 'head',
    component: AiRailButton,
  },
  {
    id: 'search',
    place: 'head',
    component: SearchRailButton,
  },
  {
    id: 'gettingStarted',
    place: 'head',
    component: GettingStartedRailButton,
  },
  {
    id: 'extensionsTop',
    place: 'head',
    // A small functional component that fixes the prop, since an entry has no room for props. The
    // same slot thus serves at the head and at the foot.
    component: () => h(ExtensionRailSlot, { placement: 'top' }),
  },
  {
    id: 'extensionsBottom',
    place: 'foot',
    component: () => h(ExtensionRailSlot, { placement: 'bottom' }),
  },
  {
    id: 'ci',
    place: 'foot',
    // Two entries with one component, told apart by `channel`. Their IDs come from `RAIL_ITEMS`,
    // so either can be hidden without the other.
    component: () => h(PipelineRailSlot, { channel: 'ci' }),
  },
  {
    id: 'cd',
    place: 'foot',
    component: () => h(PipelineRailSlot, { channel: 'cd' }),
  },
  {
    id: 'aiUsage',
    place: 'foot',
    component: AiUsageRailSlot,
  },
  {
    id: 'diskSpace',
    place: 'foot',
    component: DiskSpaceRailSlot,
  },
  {
    id: 'remoteControl',
    place: 'foot',
    component: RemoteControlRailSlot,
  },
  {
    id: 'settings',
    place: 'foot',
    component: SettingsRailButton,
  },
]
