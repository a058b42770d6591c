import { type BridgeSettings, buildPageBridge } from './page-bridge.ts'
import { reportPlacement } from './page-placement.ts'
import type { PageTransport } from './runtime/index.ts'

// Bundled as a script of its own, which the desktop layer runs with these two in scope.
declare const transport: PageTransport
declare const bridgeSettings: BridgeSettings

const bridge = buildPageBridge(transport, bridgeSettings)
for (const group of Object.values(bridge)) Object.freeze(group)
Object.defineProperty(window, 'sidecar', { value: Object.freeze(bridge) })
reportPlacement(transport)
// The browser gets what the page has stored when it is first asked for: now, while the page's scripts are on their way.
setTimeout(() => localStorage.length)
