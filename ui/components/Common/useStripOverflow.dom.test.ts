/*
 * Gives a detached element made-up widths and checks that a layout without any width leaves the
 * last overflow answer as it was.
 */
import { expect, it } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import { useStripOverflow } from './useStripOverflow.ts'

it('a hidden strip keeps its state until it is shown again', async () => {
  const strip = document.createElement('div')
  const tabs = shallowRef<number[]>([])
  const { isOverflowing } = effectScope().run(() => useStripOverflow(shallowRef(strip), () => tabs.value))!
  async function layOut(scrollWidth: number, clientWidth: number): Promise<boolean> {
    Object.defineProperties(strip, {
      scrollWidth: { value: scrollWidth, configurable: true },
      clientWidth: { value: clientWidth, configurable: true },
    })
    // A new array changes the watched value, and the post-flush watcher has measured once nextTick
    // resolves.
    tabs.value = [...tabs.value, 0]
    await nextTick()
    return isOverflowing.value
  }
  expect(await layOut(480, 340)).toBe(true)
  expect(await layOut(0, 0)).toBe(true)
  expect(await layOut(480, 480)).toBe(false)
})
