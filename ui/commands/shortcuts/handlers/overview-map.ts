import {
  overviewMap,
  type OverviewMapCamera,
  toggleOverviewMap,
} from '@/store/workspace/tabs/overview-map.ts'
import type { ShortcutHandlerGroup } from './types.ts'

export const createOverviewMapShortcutHandlers: ShortcutHandlerGroup = () => {
  const onCamera = (act: (camera: OverviewMapCamera) => void) => () => {
    if (overviewMap.camera) act(overviewMap.camera)
    return overviewMap.camera !== null
  }
  return {
    toggleOverviewMap() {
      toggleOverviewMap()
      return true
    },
    overviewMapZoomIn: onCamera(camera => camera.zoomIn()),
    overviewMapZoomOut: onCamera(camera => camera.zoomOut()),
    overviewMapFitAll: onCamera(camera => camera.fitAll()),
  }
}
