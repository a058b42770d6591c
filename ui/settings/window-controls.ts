import type {
  AppSettings,
  WindowControlMode,
  WindowControlVisibility,
} from '@shared/settings/app-settings.ts'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { getHostPlatform } from '@/platform/host-system.ts'
import type { WindowBridge } from '@/platform/platform-adapter.ts'

type Side = 'left' | 'right'
export type WindowControlStyle = Exclude<WindowControlMode, 'auto'>
/** Parts of the window in which its minimise, maximise and close buttons can be. */
export type WindowControlsHost = 'rail' | 'pinned' | 'explorer' | 'workspace'

/** Gives access to the application's own window. Null on a paired device, which has none. */
export function getDesktopWindowBridge(): WindowBridge | null {
  try {
    const { window } = getActivePlatformAdapter()
    return window.supported ? window : null
  } catch {
    return null
  }
}

export function resolveWindowControlStyle(mode: WindowControlMode): WindowControlStyle {
  if (mode !== 'auto') return mode
  return { macos: 'macos' as const, linux: 'gnome' as const }[getHostPlatform() as string] ?? 'windows'
}
export function resolveWindowControlsVisibility(
  mode: WindowControlVisibility,
): Exclude<WindowControlVisibility, 'auto'> {
  if (mode !== 'auto') return mode
  return getHostPlatform() === 'linux' ? 'close-only' : 'all'
}

interface WindowAreas {
  explorerSide: Side
  explorerVisible: boolean
  railSide: Side
  /** On which side the column for pinned views is. Null if there is none. */
  pinnedEdge: Side | null
}
function windowControlsPlacement(style: WindowControlStyle, areas: WindowAreas): WindowControlsHost {
  const { explorerSide, explorerVisible, railSide, pinnedEdge } = areas
  if (style === 'macos' && railSide === 'left' && (explorerVisible || explorerSide !== 'left')) return 'rail'
  const edge = style === 'macos' ? 'left' : 'right'
  if (pinnedEdge === edge) return 'pinned'
  return explorerVisible && explorerSide === edge ? 'explorer' : 'workspace'
}

/** Returns how the window's buttons look in this part of the window. `style` is null if they are elsewhere. */
export function resolveWindowControlsLayout(
  settings: Pick<AppSettings, 'windowControlMode' | 'windowControlVisibility'>,
  isDesktopHost: boolean,
  areas: WindowAreas,
  host: WindowControlsHost,
): { style: WindowControlStyle | null; visibility: Exclude<WindowControlVisibility, 'auto'> } {
  const style = resolveWindowControlStyle(settings.windowControlMode)
  const isHere = isDesktopHost && windowControlsPlacement(style, areas) === host
  return {
    style: isHere ? style : null,
    visibility: resolveWindowControlsVisibility(settings.windowControlVisibility),
  }
}

const NO_DRAG =
  'button, a, input, select, textarea, summary, [role="button"], [role="link"], [role="tab"], [data-no-drag]'
/** Whether pressing the mouse on this element does something else than moving the window. */
export function isNoDragElement(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(NO_DRAG) !== null
}
