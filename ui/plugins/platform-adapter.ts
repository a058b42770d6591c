/*
 * Creates the desktop adapter and offers the same instance both to components and as the active
 * adapter.
 */
import type { App } from 'vue'
import { setActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { createDesktopPlatformAdapter } from '@/platform/desktop-adapter.ts'

export function installPlatformAdapter(app: App): void {
  const adapter = createDesktopPlatformAdapter()
  app.provide('PlatformAdapter', adapter)
  setActivePlatformAdapter(adapter)
}
