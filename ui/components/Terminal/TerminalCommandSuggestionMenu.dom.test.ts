/*
 * Mounts the suggestion menu with a fake backend that answers `ls`, and checks which Enter presses
 * run it. The first Enter sends the request; once the status is `review`, the focus moves from the
 * text area to the element labelled Run.
 */
import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test } from 'vitest'
import { nextTick } from 'vue'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

test('a suggested command runs when it is confirmed, not by a key still held since the request', async () => {
  const backend = new FakeBackend()
  await (await backend.openPage()).init()
  backend.answers.generate_terminal_command_suggestion = () => 'ls'
  const { useTerminalCommandSuggestion } = await import('./useTerminalCommandSuggestion.ts')
  const { default: TerminalCommandSuggestionMenu } = await import('./TerminalCommandSuggestionMenu.vue')
  const ran: string[] = []
  const suggestion = useTerminalCommandSuggestion({
    readContext: () => ({ cwd: null, projectRoot: null, currentInput: '' }),
    readOutput: async () => '$ pass show bank\nhorse',
    // `push` returns the new length, so this records the command and reports true.
    run: command => ran.push(command) > 0,
    onClosed: () => {},
    onError: () => {},
  })
  suggestion.open()
  // Only an element within the document can take the focus, and `press` sends its keys to the
  // focused one.
  const menu = mount(TerminalCommandSuggestionMenu, {
    props: { suggestion, anchor: null },
    attachTo: document.body,
  })
  onTestFinished(() => menu.unmount())
  const press = (options: KeyboardEventInit) => {
    const event = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true, ...options })
    document.activeElement!.dispatchEvent(event)
    return event
  }
  suggestion.currentPrompt.value = 'list the files'
  await expect.poll(() => document.activeElement?.tagName).toBe('TEXTAREA')
  press({})
  await expect.poll(() => suggestion.status.value).toBe('review')
  await nextTick()
  await expect.poll(() => document.activeElement?.textContent).toContain('Run')
  // A held Enter key must not press the focused button, which would run the command.
  expect(press({ repeat: true }).defaultPrevented).toBe(true)
  // A scripted keydown doesn't click a button, so `ran` stays empty here; the unprevented default
  // shows that a fresh Enter is left to the browser.
  expect(press({}).defaultPrevented).toBe(false)
  expect(ran).toEqual([])
  press({ ctrlKey: true })
  expect(ran).toEqual(['ls'])
})
