import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { nextTick, ref } from 'vue'
import type { WindowChrome } from '@/components/Common/Window/useWindowChrome.ts'
import { setActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import type { PlatformAdapter } from '@/platform/platform-adapter.ts'
import WindowCorner from './WindowCorner.vue'

test("on macOS, the system's three round buttons get their room, and the page draws none of its own", async () => {
  // The host reports these buttons on every Mac.
  const frame = { cornerButtons: { start: 3, end: 0 } }
  setActivePlatformAdapter({
    app: { hostPlatform: 'macos' },
    window: {
      supported: true,
      frame,
      isFocused: () => Promise.resolve(true),
      onFocusChanged: () => () => {},
    },
  } as unknown as PlatformAdapter)
  const isFullscreen = ref(false)
  const chrome = { isFullscreen, isDesktop: ref(true) } as unknown as WindowChrome
  const corner = mount(WindowCorner, { props: { frame: chrome, besideRail: false } })
  const room = () =>
    ['window-buttons-start', 'window-buttons-end', 'system-buttons-start'].map(name =>
      document.documentElement.style.getPropertyValue(`--${name}`),
    )
  expect(corner.findAll('button')).toEqual([])
  expect(room()).toEqual(['72px', '0px', '72px'])
  // In full screen, the system hides them.
  isFullscreen.value = true
  await nextTick()
  expect(room()).toEqual(['0px', '0px', '0px'])
  corner.unmount()
})
