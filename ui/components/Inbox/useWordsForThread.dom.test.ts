import { computed, effectScope, ref } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useWordsForThread } from './useWordsForThread.ts'

const selected = ref('a')
vi.mock('@/store/inbox/inbox.ts', () => ({
  useInbox: () => ({
    inboxCheckedKeys: ref(new Set()),
    isInboxSelectionSettled: () => true,
    selectedInboxItem: computed(() => ({
      key: selected.value,
      source: { kind: 'ai' },
    })),
    selectedInboxKey: selected,
    setSelectedInboxKey(key: string) {
      selected.value = key
      document.querySelector<HTMLElement>('[data-subject]')!.dataset.subject = key
    },
  }),
}))
const COMMANDS: Record<string, 'inboxDone' | 'inboxSnooze' | 'inboxNext' | 'inboxToggleChecked'> = {
  e: 'inboxDone',
  h: 'inboxSnooze',
  j: 'inboxNext',
  x: 'inboxToggleChecked',
}
let written = ''
const scope = effectScope()
beforeEach(() => {
  vi.useFakeTimers()
  written = ''
  selected.value = 'a'
  document.body.innerHTML =
    '<div data-inbox-overlay data-subject="a"><div data-shortcut-scope="aiPanePrompt"><p contenteditable="true"></p></div></div>'
  document.querySelector('p')!.checkVisibility = () => true
  document.execCommand = (_, __, text) => ((written += text), true)
})
afterEach(() => vi.useRealTimers())

test.each([
  ['a command', 'e', 'e', ''],
  ['the same command twice', 'ee', 'ee', ''],
  ['a sentence that begins with commands', 'exact', '', 'exact'],
  ['another one', 'help me', '', 'help me'],
  ['a sentence that begins with a number', '2 more', '', '2 more'],
  ['a short word first', 'he is', '', 'he is'],
  ['a sentence whose first letter has led elsewhere', 'just', 'j', 'just'],
  ['a sentence before the prompt is there', 'exact', '', 'exact', 450],
])('letters beside a thread: %s', async (_, keys, commands, text, readyMs = 0) => {
  const place = document.querySelector('[data-inbox-overlay]')!
  place.toggleAttribute('inert', readyMs > 0)
  setTimeout(() => place.removeAttribute('inert'), readyMs)
  let run = ''
  const isForThread = scope.run(useWordsForThread)!
  for (const key of keys) {
    const event = new KeyboardEvent('keydown', { key, cancelable: true })
    Object.defineProperty(event, 'timeStamp', { value: performance.now() })
    const command = COMMANDS[key] ?? null
    const act = () => {
      run += key
      if (command === 'inboxNext') selected.value = 'b'
    }
    if (!isForThread(event, command, act) && command) act()
    await vi.advanceTimersByTimeAsync(150)
  }
  await vi.advanceTimersByTimeAsync(600)
  expect([run, written]).toEqual([commands, text])
})
