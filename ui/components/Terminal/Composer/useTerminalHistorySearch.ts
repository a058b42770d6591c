import type { TerminalCommandHistoryEntry } from '@shared/contract/terminal-prompt.ts'
import { computed, type ComputedRef, type Ref, ref, shallowRef, watch } from 'vue'
import {
  filterHistoryRows,
  type HistoryRow,
  historyQueryArgs,
  type HistorySearchScope,
  mergeHistoryEntries,
} from '@/model/terminals/composer/command-history.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import type { PromptComposer } from './prompt-composer-model.ts'

export interface TerminalHistorySearch {
  open: Ref<boolean>
  query: Ref<string>
  scope: Ref<HistorySearchScope>
  rows: ComputedRef<readonly HistoryRow[]>
  active: Ref<number>
  toggleOrNext: () => void
  next: () => void
  previous: () => void
  /** Closes the search without moving the focus to the composer. */
  dismiss: () => void
  close: () => void
  run: (index?: number) => void
  edit: (index?: number) => void
}

export function useTerminalHistorySearch(
  composer: PromptComposer,
  onError: (error: unknown) => void,
): TerminalHistorySearch {
  const open = ref(false)
  const query = ref('')
  const scope = ref<HistorySearchScope>('project')
  const entries = shallowRef<readonly TerminalCommandHistoryEntry[]>([])
  const active = ref(0)
  const rows = computed(() => filterHistoryRows(entries.value, query.value))
  let requests = 0

  async function load(): Promise<void> {
    const request = ++requests
    const runtimeKey = composer.runtimeKey()
    if (!runtimeKey || !hasBackend()) return void (entries.value = [])
    const place = { runtimeKey, projectId: composer.projectId() }
    // Search in the backend, which has the whole history and sends only a part of it.
    const args = historyQueryArgs(scope.value, place, query.value.trim())
    const found = await invokeBackend('query_terminal_command_history', { args })
    if (request !== requests) return
    // A command selected with the arrow keys stays selected in the new list.
    const chosen = active.value > 0 ? rows.value[active.value]?.entry.command : null
    entries.value = mergeHistoryEntries([
      ...found.runtimeEntries,
      ...found.projectEntries,
      ...found.globalEntries,
    ])
    active.value = Math.max(
      0,
      rows.value.findIndex(({ entry }) => entry.command === chosen),
    )
  }
  // Remove the rows of the previous search or scope at once, so that Enter can't run one of them.
  watch([open, scope], () => (entries.value = []), { flush: 'sync' })
  watch([open, scope, query], ([isOpen]) => isOpen && void load().catch(onError))
  watch([scope, query], () => (active.value = 0), { flush: 'sync' })

  const step = (by: number) => {
    const { length } = rows.value
    if (length) active.value = (active.value + by + length) % length
  }
  function close(): void {
    open.value = false
    composer.focus()
  }
  const act = (work: (command: string) => void) => (index?: number) => {
    const row = rows.value[index ?? active.value]
    if (!row) return
    close()
    work(row.entry.command)
  }
  return {
    open,
    query,
    scope,
    rows,
    active,
    toggleOrNext() {
      if (open.value) return step(1)
      query.value = composer.text.value.trim()
      active.value = 0
      open.value = true
    },
    next: () => step(1),
    previous: () => step(-1),
    dismiss: () => void (open.value = false),
    close,
    run: act(command => composer.submit(command) && (composer.text.value = '')),
    edit: act(composer.fill),
  }
}
