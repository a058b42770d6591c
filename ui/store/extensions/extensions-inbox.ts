/*
 * Collects the events that extensions report and the notification rules that apply to them, and
 * offers both to the inbox as one source of items. A refresh asks for the events first, because
 * their projects determine which rule sets it asks for next, and then stores both results. Backend
 * events, a newly included project and a changed rule all lead to this same refresh. When the
 * extension host becomes ready or stops being ready, the state is emptied and loading starts over.
 */
import { toErrorMessage } from '@shared/errors.ts'
import type { ExtensionInboxOccurrence, ExtensionNotificationMode } from '@shared/extensions/inbox.ts'
import { computed, type ComputedRef, ref, type Ref, shallowRef, type ShallowRef, watch } from 'vue'
import type { AppState } from '@/model/app/app-state.ts'
import {
  buildExtensionInboxItems,
  extensionSourceKey,
  type ExtensionRules,
  GLOBAL_RULES,
} from '@/model/extensions/inbox-items.ts'
import type { UndatedInboxItem } from '@/model/inbox/inbox-item.ts'
import { keepEqualItems } from '@/model/inbox/keep-equal-items.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import type { StoreArea } from '../app/store-area.ts'
import { offerInboxSource } from '../inbox/inbox-source.ts'
import { lateArea } from '../late-area.ts'

type LinkedEvent = ExtensionInboxOccurrence & { key: string; linkId: string }

export interface ExtensionsInbox {
  extensionRules: ShallowRef<ExtensionRules>
  extensionRulesError: Ref<string>
  extensionRulesBusy: Ref<boolean>
  linked: ComputedRef<readonly LinkedEvent[]>
  /** Loads the notification rules of this project, too, even if it has no events. */
  includeProject: (projectId: string) => void
  setExtensionRule: (
    installationId: string,
    eventKind: string,
    projectId: string | null,
    mode: ExtensionNotificationMode,
  ) => Promise<void>
}

function createExtensionsInbox(state: AppState): StoreArea<ExtensionsInbox> {
  const occurrences = shallowRef<readonly ExtensionInboxOccurrence[]>([])
  const rules = shallowRef<ExtensionRules>({})
  const error = ref('')
  const busy = ref(false)
  const loaded = ref(false)
  const included = new Set<string>()
  const isActive = () => state.extensions.host.kind === 'ready'
  // Number of the refresh started last. Refreshes can overlap, and only the one that still holds
  // this number may store its result or its error.
  let newest = 0

  async function refresh(): Promise<void> {
    const own = ++newest
    if (!isActive()) return
    try {
      const found = await invokeBackend('extensions_inbox_list')
      const known = new Set(state.data.projects.map(({ id }) => id))
      // Events without a project add nothing here, since the global rules are requested in any
      // case.
      const wanted = [...included, ...found.flatMap(({ projectId }) => projectId ?? [])]
      // Null stands for the global rules. With project a included and events for a, b and a
      // project that is no longer in the state, this gives [null, a, b], so each scope is
      // requested once.
      const scopes = [null, ...new Set(wanted.filter(id => known.has(id)))]
      const sets = await Promise.all(
        scopes.map(projectId => invokeBackend('extensions_notification_rules_get', { projectId })),
      )
      if (own !== newest) return
      // Promise.all keeps the order of its input, so the set at an index belongs to the scope at
      // the same index.
      rules.value = Object.fromEntries(scopes.map((scope, index) => [scope ?? GLOBAL_RULES, sets[index]!]))
      occurrences.value = found
      loaded.value = true
      error.value = ''
    } catch (failure) {
      // The events and rules of the last successful refresh stay in place after a failure.
      if (own === newest) error.value = toErrorMessage(failure)
    }
  }
  watch(
    isActive,
    () => {
      newest++
      occurrences.value = []
      rules.value = {}
      // The source counts as not loaded until a refresh succeeds again, so an empty list isn't
      // taken for a finished one.
      loaded.value = busy.value = false
      error.value = ''
      void refresh()
    },
    { immediate: true, flush: 'sync' },
  )

  const items = computed<readonly UndatedInboxItem[]>(before =>
    keepEqualItems(before, buildExtensionInboxItems(occurrences.value, rules.value)),
  )
  offerInboxSource({
    prefixes: ['ext:'],
    items: () => items.value,
    isLoaded: () => loaded.value,
    // If the extension still reports the event, the event wasn't resolved: a rule has hidden it.
    explain: ({ key }, replacement) =>
      !replacement && occurrences.value.some(one => extensionSourceKey(one) === key) ? 'cleared' : 'resolved',
  })

  return {
    operations: {
      extensionRules: rules,
      extensionRulesError: error,
      extensionRulesBusy: busy,
      linked: computed(() =>
        occurrences.value.flatMap(one =>
          one.linkId ? [{ ...one, linkId: one.linkId, key: extensionSourceKey(one) }] : [],
        ),
      ),
      // The id is kept for later refreshes, too. If the project isn't in the state yet, its rules
      // are requested by the first refresh that finds it there.
      includeProject(projectId) {
        if (included.has(projectId)) return
        included.add(projectId)
        void refresh()
      },
      async setExtensionRule(installationId, eventKind, projectId, mode) {
        // The set must have been loaded already, as its revision goes along with the change.
        // Without a set for this extension in this scope, no request is sent.
        const set = rules.value[projectId ?? GLOBAL_RULES]?.find(one => one.installationId === installationId)
        if (!isActive() || busy.value || !set) return
        busy.value = true
        error.value = ''
        const change = { installationId, eventKind, projectId, mode, expectedRevision: set.revision }
        const failure = await invokeBackend('extensions_notification_rules_set', change).then(
          () => '',
          toErrorMessage,
        )
        // Runs after a failure as well, so that the next attempt has the current revision. A
        // successful refresh empties the error, which is why the failure is held in a variable and
        // put back afterwards.
        await refresh()
        error.value ||= failure
        busy.value = false
      },
    },
    events: { 'extensions:changed': refresh, 'extensions:inbox-changed': refresh },
  }
}

export const useExtensionsInbox = lateArea(createExtensionsInbox)
