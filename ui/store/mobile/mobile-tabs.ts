import { computed, type ComputedRef, watch } from 'vue'
import { threadNeedsInput } from '@/model/explorer/attention-badges.ts'
import { MOBILE_PRIMARY_TABS, type MobilePrimaryTab } from '@/model/mobile/navigation.ts'
import { countTasksNeedingYou } from '@/model/mobile/task-groups.ts'
import { canUseAppAiAssistant } from '../assistant/assistant-access.ts'
import { canReadTasks } from '../tasks/task-access.ts'
import { useVelmora } from '../useVelmora.ts'
import { hasRemoteControlPermission } from './remote-permissions.ts'

export interface MobileTab {
  tab: MobilePrimaryTab
  label: string
  icon: string
  /** How much there waits for the person. */
  badge: number
}
const LOOKS: Readonly<Record<MobilePrimaryTab, { label: string; icon: string }>> = {
  orvo: { label: 'Orvo', icon: 'i-lucide-message-circle' },
  agents: { label: 'Agents', icon: 'i-lucide-bot' },
  tasks: { label: 'Tasks', icon: 'i-lucide-list-checks' },
  more: { label: 'More', icon: 'i-lucide-ellipsis' },
}

/** The tabs at the bottom of a phone: all on the desktop, on a paired device those that it may use. */
export function buildMobileTabs(): ComputedRef<MobileTab[]> {
  const store = useVelmora()
  const { state } = store
  const waiting = computed(() => store.aiThreadSummaryList.value.filter(threadNeedsInput))
  const mayRead = computed(() => canReadTasks(state.settings))
  const badges = {
    orvo: computed(() => waiting.value.filter(({ purpose }) => purpose === 'orvo').length),
    agents: computed(() => waiting.value.length),
    tasks: computed(() => {
      const tasks = Object.values(state.tasks.summaries ?? {}).flatMap(snapshot => snapshot.tasks)
      return countTasksNeedingYou(tasks, state.tasks.statuses)
    }),
    more: computed(() => 0),
  }
  const isShown: Record<MobilePrimaryTab, () => boolean> = {
    orvo: () => canUseAppAiAssistant(state.settings),
    agents: () => hasRemoteControlPermission(state.settings, 'allowAiSessions'),
    tasks: () => mayRead.value,
    more: () => true,
  }
  // The count is there before anybody opens the tab.
  watch(
    () => (state.ready && mayRead.value ? state.data.projects.map(({ id }) => id).join('\n') : ''),
    ids => {
      // They tell which tasks wait for a review.
      if (ids) store.ensureTaskStatuses().catch(() => {})
      for (const id of ids.split('\n')) if (id) store.ensureProjectTaskSummaries(id).catch(() => {})
    },
    { immediate: true },
  )
  return computed(() =>
    MOBILE_PRIMARY_TABS.filter(tab => isShown[tab]()).map(tab => ({
      tab,
      ...LOOKS[tab],
      badge: badges[tab].value,
    })),
  )
}
