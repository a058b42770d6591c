import { type BridgeSettings, buildPageBridge } from './page-bridge.ts'
import { reportPlacement } from './page-placement.ts'
import type { PageTransport } from './runtime/index.ts'

// Bundled as a separate script that runs in the page, with these two variables in scope.
declare const transport: PageTransport
declare const bridgeSettings: BridgeSettings

const bridge = buildPageBridge(transport, bridgeSettings)
for (const group of Object.values(bridge)) Object.freeze(group)
Object.defineProperty(window, 'sidecar', { value: Object.freeze(bridge) })
reportPlacement(transport)
// The browser loads the page's storage at the first access, so this happens while the page's scripts are loading.
setTimeout(() => localStorage.length)
