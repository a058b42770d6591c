import { useEventListener } from '@vueuse/core'
import { nextTick, type Ref, ref, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import { resolveSettingsSectionAlias } from '@/settings/settings-section-alias.ts'
import type { SettingsTab } from '@/settings/settings-tabs.ts'

const FALLBACK = 'general'

export function useSettingsTabRestore(options: {
  state: AppState
  active: () => boolean
  tabs: () => readonly SettingsTab[]
  scroller: Readonly<Ref<HTMLElement | null>>
}): { activeTab: Readonly<Ref<string>>; setActiveTab: (tab: string) => void } {
  const { active, scroller, state, tabs } = options
  const coerce = (tab: string | null) => {
    const current = tab && resolveSettingsSectionAlias(tab)
    return tabs().find(({ value }) => value === current)?.value ?? FALLBACK
  }
  const activeTab = ref(FALLBACK)
  function setActiveTab(tab: string): void {
    scroller.value?.scrollTo({ top: 0 })
    activeTab.value = coerce(tab)
  }

  function restore(): void {
    const { settingsActiveTab, settingsLastScrollTop, settingsLastTab } = state
    activeTab.value = coerce(settingsActiveTab ?? settingsLastTab)
    if (settingsActiveTab || activeTab.value !== settingsLastTab) return
    const scroll = () => scroller.value?.scrollTo({ top: settingsLastScrollTop })
    // The page reaches its full height only in the next frame, so scroll a second time.
    void nextTick(() => {
      scroll()
      requestAnimationFrame(scroll)
    })
  }
  watch(active, isActive => isActive && restore(), { immediate: true })
  watch(tabs, () => (activeTab.value = coerce(activeTab.value)))
  watch(
    () => state.settingsActiveTab,
    tab => {
      if (tab && active() && coerce(tab) !== activeTab.value) setActiveTab(tab)
    },
  )
  watch(activeTab, tab => {
    if (!active()) return
    if (tab !== state.settingsLastTab) state.settingsLastScrollTop = 0
    state.settingsLastTab = tab
  })
  useEventListener(
    scroller,
    'scroll',
    () => {
      if (!active() || !scroller.value) return
      state.settingsLastTab = activeTab.value
      state.settingsLastScrollTop = scroller.value.scrollTop
    },
    { passive: true },
  )
  return { activeTab, setActiveTab }
}
