/*
 * Tests the composable against a fake backend whose replies stay open until the test resolves
 * them, in whatever order it needs.
 */
import { expect, test } from 'vitest'
import { effectScope, ref } from 'vue'
import { setActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import type { PlatformAdapter } from '@/platform/platform-adapter.ts'
import { useSystemColorScheme } from './useSystemColorScheme.ts'

test('the latest reply of the backend counts; without a valid one, the browser’s own scheme', async () => {
  const answers: ((scheme: unknown) => void)[] = []
  const invoke = () => new Promise(resolve => answers.push(resolve))
  setActivePlatformAdapter({ app: { hasBackend: true }, backend: { invoke } } as unknown as PlatformAdapter)
  const active = ref(false)
  const scope = effectScope()
  const system = scope.run(() => useSystemColorScheme({ active, useBackend: true }))!
  window.dispatchEvent(new Event('focus'))
  expect(answers).toHaveLength(0)

  active.value = true
  expect(system.value).toBeNull()
  window.dispatchEvent(new Event('focus'))
  answers[1]!('dark')
  await expect.poll(() => system.value).toBe('dark')
  // The focus event has already sent request 1, so this late reply to request 0 must change
  // nothing.
  answers[0]!('light')
  // Lets the promise callbacks run first. Without this, the next check would pass before the late
  // reply could have any effect.
  await new Promise(resolve => setTimeout(resolve))
  expect(system.value).toBe('dark')

  window.dispatchEvent(new Event('focus'))
  answers[2]!('purple')
  const own = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light'
  await expect.poll(() => system.value).toBe(own)
  // Stopping the scope runs the watcher's cleanup, which removes the focus listener, so the count
  // stays at 3.
  scope.stop()
  window.dispatchEvent(new Event('focus'))
  expect(answers).toHaveLength(3)
})
