/*
 * Sends clicks to a button in a list before and after its place changes, and counts those that get
 * through.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { useExchangedList } from './useExchangedList.ts'

test('a press on its way to a file is not for the file of another worktree that has just come there', async () => {
  const place = ref('/shop')
  const stage = vi.fn<() => void>()
  const list = document.body.appendChild(document.createElement('div'))
  const button = list.appendChild(document.createElement('button'))
  button.addEventListener('click', stage)
  const ignoreUnseen = effectScope().run(() => useExchangedList(() => place.value))!
  // Captures, so it runs before the button's own listener and can stop the click.
  list.addEventListener('click', ignoreUnseen, { capture: true })
  const press = () => button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
  press()
  expect(stage).toHaveBeenCalledTimes(1)
  place.value = '/trees/fix'
  // The watcher notes the time after the update, so the press must wait for it.
  await nextTick()
  press()
  expect(stage).toHaveBeenCalledTimes(1)
  const seen = new MouseEvent('click', { bubbles: true, detail: 1 })
  // An event's time is read-only, so a later press is imitated by redefining it.
  Object.defineProperty(seen, 'timeStamp', { value: performance.now() + 1500 })
  button.dispatchEvent(seen)
  expect(stage).toHaveBeenCalledTimes(2)
})
