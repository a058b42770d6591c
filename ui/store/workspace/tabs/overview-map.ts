import { type CSSProperties, reactive } from 'vue'

export interface OverviewMapCamera {
  zoomIn: () => void
  zoomOut: () => void
  fitAll: () => void
  /** Activates the tab whose picture on the map contains the element. Returns false if there is none. */
  enterTileAt: (element: Element | null) => boolean
  leave: () => Promise<void>
}
/** How the workspace is animated while the map opens or closes. */
export interface ShellMotion {
  transform: string | null
  armed: boolean
  faded: boolean
  duration: number
}
const STILL: ShellMotion = { transform: null, armed: false, faded: false, duration: 0 }

/** The map that shows pictures of all tabs. While it opens or closes, the workspace behind it is animated. */
export const overviewMap = reactive({
  open: false,
  isClosing: false,
  camera: null as OverviewMapCamera | null,
  shellMotion: { ...STILL },
})

export function openMap(): void {
  overviewMap.open = true
}
export async function closeOverviewMap(): Promise<void> {
  if (!overviewMap.open || overviewMap.isClosing) return
  overviewMap.isClosing = true
  try {
    await overviewMap.camera?.leave()
  } finally {
    overviewMap.isClosing = false
    overviewMap.open = false
  }
}
export function toggleOverviewMap(): void {
  if (overviewMap.open) void closeOverviewMap()
  else openMap()
}
export function moveShell(motion: Partial<ShellMotion>): void {
  overviewMap.shellMotion = { ...STILL, ...motion }
}
export function overviewShellStyle(): CSSProperties | undefined {
  const { open, shellMotion } = overviewMap
  if (!open && !shellMotion.transform && !shellMotion.armed) return undefined
  return {
    transform: shellMotion.transform ?? 'none',
    transformOrigin: '0 0',
    opacity: shellMotion.faded ? 0 : 1,
    transition: shellMotion.armed
      ? `transform ${shellMotion.duration}ms cubic-bezier(0.33, 1, 0.68, 1), opacity ${shellMotion.duration}ms cubic-bezier(0.33, 1, 0.68, 1)`
      : undefined,
    willChange: 'transform',
  }
}
