import { shallowReactive } from 'vue'
import {
  classifyLogoPixels,
  type LogoClassification,
} from '@/model/workspace/projects/logo-classification.ts'

const SIDE = 32

const looks = shallowReactive(new Map<string, LogoClassification | null>())
const loading = new Map<string, HTMLImageElement>()

function readPixels(image: HTMLImageElement): Uint8ClampedArray | null {
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = SIDE
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (!context) return null
  context.drawImage(image, 0, 0, SIDE, SIDE)
  return context.getImageData(0, 0, SIDE, SIDE).data
}

/** Determines how a logo must be shown, for example with which background. The result is null if the image can't be read. */
function classifyLogoImage(src: string): void {
  if (looks.has(src) || loading.has(src)) return
  const image = new Image(SIDE, SIDE)
  loading.set(src, image)
  const settle = (look: LogoClassification | null) => {
    if (loading.get(src) !== image) return
    loading.delete(src)
    looks.set(src, look)
  }
  image.onerror = () => settle(null)
  image.onload = () => {
    try {
      const pixels = readPixels(image)
      settle(pixels && classifyLogoPixels(pixels, SIDE, SIDE))
    } catch {
      settle(null)
    }
  }
  image.src = src
}

/** Returns how a logo must be shown. Null until that is known. */
export function lookOfLogo(src: string): LogoClassification | null {
  classifyLogoImage(src)
  return looks.get(src) ?? null
}
/** Call when no project uses the image any more. */
export function forgetLogoImage(src: string): void {
  loading.delete(src)
  looks.delete(src)
}
