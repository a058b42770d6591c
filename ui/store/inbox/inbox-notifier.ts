import type { PendingSummary } from '@shared/ai/thread-summary.ts'
import { type AppLink, parseAppLink } from '@shared/app-links.ts'
import { nextTick, onScopeDispose, ref, shallowReactive, watch } from 'vue'
import { threadIdOfInboxKey } from '@/model/ai/threads/session-keys.ts'
import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { pendingKindOfInboxKind } from '@/model/inbox/item-kinds.ts'
import { statusKeysOfOccurrence } from '@/model/inbox/script-items.ts'
import { toPlainExcerpt } from '@/model/app/texts/text-excerpts.ts'
import { inputToastText, isPlanReviewInput, replaceIds } from '@/model/inbox/toast-content.ts'
import { activeInboxItems } from '@/model/inbox/triage-filters.ts'
import { scriptIdAliases } from '@/model/terminals/script-ids.ts'
import type { Toast, ToastQueue } from '@/platform/toast-queue.ts'
import { attempt } from '../app/attempt.ts'
import { onceInReach } from '../app/once-in-reach.ts'
import { openAppLink } from '../app/open-app-link.ts'
import type { Velmora } from '../store-slices.ts'
import type { Inbox } from './inbox.ts'
import type { NotificationDispatcher } from './notification-dispatcher.ts'
import { type InboxNotifier, setInboxNotifier } from './notifier-slot.ts'
import { isInboxItemOnScreen } from './on-screen.ts'
import type { InboxNotificationTarget, NotificationOptions } from './system-notifications.ts'
import { requestThreadItemFocus } from './thread-item-focus.ts'

/** How long a notification waits for its inbox item, in milliseconds. The event and the item's data arrive separately. */
const WAIT_MS = 2000
/** Styles for narrow toasts: the buttons are below the text, because the title would be cut off beside them. */
const STACKED = {
  wrapper:
    '*:data-[slot=actions]:order-last *:data-[slot=actions]:basis-full @md:*:data-[slot=actions]:basis-auto',
}

/** Styles for toasts whose description only shows the beginning of a message. */
const EXCERPT = { ...STACKED, description: 'line-clamp-3' }
/** Styles for toasts without a description: the title uses the whole width. */
const TITLE_ALONE = { ...STACKED, title: '@md:max-w-full @md:flex-1' }

export interface InboxToastLook {
  item: InboxItem
  /** The toast's title. Null if the item's own title is enough. */
  title: string | null
}

export function createInboxNotifier(
  store: Velmora,
  inbox: Inbox,
  dispatcher: NotificationDispatcher,
  toasts: ToastQueue,
  drawTitle: (look: InboxToastLook) => Toast['title'],
): InboxNotifier {
  const { state, inboxEnabled, inboxOpen } = store
  let isOver = false

  const summaryOf = ({ key }: Pick<InboxItem, 'key'>) =>
    state.aiThreadSummaries[threadIdOfInboxKey(key) ?? '']
  const pendingOf = (item: Pick<InboxItem, 'key'>, requestId: string | undefined) =>
    summaryOf(item)?.pending.find(pending => pending.requestId === requestId)
  const isActive = (item: InboxItem) => activeInboxItems([item], inbox.triage.value, Date.now()).length > 0

  function waitForItem(matches: (item: InboxItem) => boolean): Promise<InboxItem | null> {
    return new Promise(resolve => {
      let stop = () => {}
      const timer = setTimeout(end, WAIT_MS, null)
      function end(item: InboxItem | null): void {
        clearTimeout(timer)
        stop()
        resolve(item)
      }
      void nextTick(() => {
        stop = watch(
          inbox.inboxItems,
          items => {
            const found = items.find(matches)
            // Deferred, because the watcher may call this immediately, before `stop` is assigned.
            if (found || isOver) queueMicrotask(() => end(found ?? null))
          },
          { immediate: true },
        )
      })
    })
  }
  function isOfKind({ kind }: InboxItem, wanted: NotificationOptions['inboxKind']): boolean {
    const asks = ['aiPermission', 'aiQuestion', 'aiPlan']
    return !wanted || kind === wanted || (wanted === 'aiPermission' && asks.includes(kind))
  }
  /** Whether the user should be notified of the item, by a toast in the window or by the system. */
  function isWanted(item: InboxItem, { occurrence, requestId }: InboxNotificationTarget): boolean {
    const isInFront = dispatcher.isAppForegrounded()
    if (occurrence !== undefined && occurrence !== item.occurrence) return false
    if (item.kind === 'extension' && item.notificationMode !== 'notify') return false
    if (item.source.kind === 'diskSpace' && isInFront) return false
    if (item.source.kind === 'usage' && (isInFront || !state.settings.aiUsageSystemNotification)) return false
    return (!requestId || !!pendingOf(item, requestId)) && isActive(item)
  }

  /** Whether the user sees the item already, so that it needs no toast. */
  const isOnScreen = (item: InboxItem) =>
    inboxOpen.value ? inbox.selectedInboxKey.value === item.key : isInboxItemOnScreen(store, item)

  /**
   * Returns the link in a notification that an agent has written, if there is one. The link may lead to something other than the
   * thread.
   */
  function linkOf(inboxKey: string, occurrence?: string): AppLink | null {
    const told = inboxKey.startsWith('notify:') ? summaryOf({ key: inboxKey })?.agentNotification : null
    return told?.link && (occurrence ?? told.id) === told.id ? parseAppLink(told.link) : null
  }
  /**
   * Key of a clicked notification whose item hasn't arrived yet. The item is selected once it arrives, unless the inbox was
   * closed.
   */
  const awaited = ref<string | null>(null)
  const hasItem = (inboxKey: string) => inbox.inboxItems.value.some(({ key }) => key === inboxKey)
  watch([() => awaited.value !== null && hasItem(awaited.value), inboxOpen], ([isThere, isOpen]) => {
    if (isThere && isOpen && awaited.value) inbox.revealInboxKey(awaited.value)
    if (isThere || !isOpen) awaited.value = null
  })
  const open: InboxNotifier['open'] = ({ inboxKey, occurrence, requestId }) => {
    const link = linkOf(inboxKey, occurrence)
    if (link) {
      void attempt(state, openAppLink(store, link))
      return true
    }
    const threadId = inboxKey.startsWith('ai:') ? threadIdOfInboxKey(inboxKey) : null
    if (threadId && requestId) {
      requestThreadItemFocus(state, threadId, requestId)
      void attempt(state, store.openRailThreadInPane(threadId))
      return true
    }
    const isThere = hasItem(inboxKey)
    // Returns false for threads and terminals without an item. The caller then opens them directly.
    if (!inboxEnabled.value || (!isThere && /^(ai|notify|script):/.test(inboxKey))) return false
    store.setInboxOpen(true)
    if (isThere) inbox.revealInboxKey(inboxKey)
    else awaited.value = inboxKey
    return true
  }

  /**
   * By toast id, the item of each visible toast. A toast about a request has the request's `key`, and is removed when the request
   * was answered elsewhere. A toast about a finished thread has none, and is removed when the thread is busy again.
   */
  const live = shallowReactive(new Map<string, { item: InboxItem; key: string | null }>())
  watch(
    () =>
      [...live].filter(([, { item, key }]) => {
        const { busy, pending } = summaryOf(item) ?? { busy: true, pending: [] }
        return key === null ? busy : !pending.some(asked => asked.key === key)
      }),
    answered => {
      for (const [id] of answered) {
        live.delete(id)
        toasts.remove(id)
      }
    },
  )

  /**
   * Returns the action of a toast's button. It does nothing if the request was answered or replaced while the toast was visible.
   */
  function ifUnchanged(item: InboxItem, pending: PendingSummary, act: () => Promise<unknown>): () => void {
    return () => {
      const now = pendingOf(item, pending.requestId)
      const isSame =
        now?.key === pending.key &&
        now.allowOnceOptionId === pending.allowOnceOptionId &&
        now.planApproveOptionId === pending.planApproveOptionId &&
        now.detailSummary === pending.detailSummary
      if (!isOver && isSame) void attempt(state, onceInReach(state, act, store.loadAiThreadSummaries))
    }
  }
  function answersOf(item: InboxItem, pending: PendingSummary): NonNullable<Toast['actions']> {
    const { allowOnceOptionId, detailPartial, planApproveOptionId, requestId } = pending
    if (item.source.kind !== 'ai') return []
    const { sessionKey } = item.source
    const answer = (option: string) =>
      ifUnchanged(item, pending, () => store.respondPermission(sessionKey, option, requestId))
    if (isPlanReviewInput(pending)) {
      const session = state.aiSessions[sessionKey]
      const isHeld =
        pending.kind === 'permission'
          ? session?.pendingPermissions.some(permission => permission.requestId === requestId)
          : session?.pendingPlan?.toolId === requestId
      if (!isHeld) return []
      const approve = planApproveOptionId
        ? answer(planApproveOptionId)
        : ifUnchanged(item, pending, () => store.approvePlan(sessionKey))
      return [{ label: 'Approve', color: 'primary', onClick: approve }]
    }
    // If the toast doesn't show the whole command, it offers no button to allow it.
    if (!allowOnceOptionId || detailPartial) return []
    return [{ label: 'Allow once', color: 'warning', onClick: answer(allowOnceOptionId) }]
  }

  function names(): ReadonlyMap<string, string> {
    return new Map(
      state.data.projects.flatMap(({ id, name }) => [
        [id, name] as const,
        ...store
          .getProjectEnvs(id)
          .flatMap(env => (env.id === 'local' ? [] : [[env.id, env.label] as const])),
      ]),
    )
  }
  function showToast(item: InboxItem, body: string, requestId: string | undefined): void {
    const neutral = { color: 'neutral', variant: 'outline' } as const
    const toInbox = { ...neutral, onClick: () => open({ inboxKey: item.key }) }
    const toThread = () => {
      const link = linkOf(item.key)
      const threadId = threadIdOfInboxKey(item.key)
      if (link) void attempt(state, openAppLink(store, link))
      else if (threadId) void attempt(state, store.openRailThreadInPane(threadId))
    }
    const kind = pendingKindOfInboxKind(item.kind)
    const asked =
      item.source.kind === 'ai' && item.kind !== 'aiNotification' && item.kind !== 'aiCompletion'
        ? (pendingOf(item, requestId) ?? summaryOf(item)?.pending.find(pending => pending.kind === kind))
        : undefined
    // Each request has a toast of its own. After a press on a button, the UI library soon removes whatever has the id of that toast,
    // and the agent may have asked again by then.
    const id = `inbox:${asked?.key ?? item.key}`
    live.delete(id)
    if (asked) {
      // The text isn't shortened: "Allow once" is beside it, so the whole command must be readable.
      const text = inputToastText(asked, body, said => replaceIds(said, names()), summaryOf(item)?.cwd)
      const isAnswerable = asked.kind === 'permission' || asked.kind === 'question'
      const look = isPlanReviewInput(asked) ? 'Review' : 'Open'
      const goThere = isAnswerable ? () => open({ inboxKey: item.key, requestId: asked.requestId }) : toThread
      live.set(id, { item, key: asked.key })
      const answers = answersOf(item, asked).map(action => ({ variant: 'soft' as const, ...action }))
      toasts.add({
        id,
        color: 'neutral',
        title: drawTitle({ item, title: text.title }),
        // Names the thread, because several agents may be working.
        description: [item.title, text.description].filter(Boolean).join(' · '),
        ui: STACKED,
        actions: [...answers, { ...neutral, label: look, onClick: goThere }],
      })
      return
    }
    const isThread = item.source.kind === 'ai'
    if (item.kind === 'aiCompletion') live.set(id, { item, key: null })
    // If the text is the item's subtitle, the title contains it already.
    const isToldByTitle = body === item.subtitle
    const said = isToldByTitle ? '' : toPlainExcerpt(body, 160)
    const description = isThread ? [item.title, said].filter(Boolean).join(' · ') : said
    toasts.add({
      id,
      color: 'neutral',
      title: drawTitle({ item, title: null }),
      description: description || undefined,
      ui: description ? EXCERPT : TITLE_ALONE,
      actions: isThread
        ? [
            { ...neutral, label: 'Open', onClick: toThread },
            { ...toInbox, label: 'Inbox' },
          ]
        : [{ ...toInbox, label: 'Open inbox' }],
    })
  }

  /** Usage limits that were already handled. A limit that is reached while the window is in front isn't reported later. */
  const toldLimits = new Set<string>()
  watch(
    () => inbox.allInboxItems.value.filter(({ kind }) => kind === 'usageLimit'),
    limits => {
      for (const { key, kind, occurrence, subtitle, title } of limits) {
        const id = `${key}@${occurrence}`
        if (toldLimits.has(id)) continue
        toldLimits.add(id)
        const { aiUsageInbox, aiUsageSystemNotification } = state.settings
        if (!aiUsageSystemNotification || dispatcher.isAppForegrounded()) continue
        const target = aiUsageInbox ? { inboxKey: key, occurrence } : undefined
        void dispatcher
          .sendNotification(title, subtitle, { inboxKind: kind, ...(target && { target }) })
          .catch(console.warn)
      }
    },
    { immediate: true },
  )

  /** Events of extensions that were already handled. Events from before this page was loaded cause no notification. */
  const toldEvents = new Set<string>()
  watch(
    () => inbox.allInboxItems.value.filter(({ kind }) => kind === 'extension'),
    events => {
      for (const { atMs, key, kind, notificationMode, occurrence, subtitle, title } of events) {
        const id = `${key}@${occurrence}`
        if (toldEvents.has(id)) continue
        toldEvents.add(id)
        if (notificationMode !== 'notify' || atMs < performance.timeOrigin) continue
        void dispatcher
          .sendNotification(title, subtitle, { inboxKind: kind, target: { inboxKey: key, occurrence } })
          .catch(console.warn)
      }
    },
    { immediate: true },
  )

  const notifier: InboxNotifier = {
    isEnabled: () => !isOver && inboxEnabled.value,
    async send(_title, body, { inboxKind, target }) {
      if (isOver) return false
      if (!inboxEnabled.value || !target || !('inboxKey' in target)) return null
      const { inboxKey, requestId } = target
      const item = await waitForItem(
        found =>
          found.key === inboxKey &&
          (!requestId || !!pendingOf(found, requestId)) &&
          isOfKind(found, inboxKind),
      )
      if (isOver || !inboxEnabled.value) return false
      // If no item arrives, the system shows the notification. In the window, a toast without an item would be useless.
      if (!item) return dispatcher.isAppForegrounded() ? false : null
      if (!isWanted(item, target)) return false
      if (!dispatcher.isAppForegrounded()) return null
      if (isOnScreen(item)) return false
      showToast(item, body, requestId)
      return true
    },
    canNotify(target) {
      const item = inbox.inboxItems.value.find(({ key }) => key === target.inboxKey)
      return !item || isWanted(item, target)
    },
    open,
    async scriptItemForRuntimeKey(runtimeKey) {
      const aliases = scriptIdAliases(runtimeKey)
      const item = await waitForItem(({ occurrence, source }) => {
        if (source.kind !== 'script') return false
        const keys = [source.leafId, ...statusKeysOfOccurrence(occurrence)]
        return keys.some(key => aliases.includes(key))
      })
      return item && { inboxKey: item.key, occurrence: item.occurrence }
    },
  }
  const release = setInboxNotifier(state, notifier)
  onScopeDispose(() => {
    isOver = true
    release()
    for (const id of live.keys()) toasts.remove(id)
  })
  return notifier
}
