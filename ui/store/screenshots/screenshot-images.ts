import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import type { AnnotatedImage } from './annotated-screenshots.ts'

export async function loadScreenshotImage(url: string): Promise<HTMLImageElement> {
  const image = new Image()
  // An image from another origin must be loaded this way. Otherwise, browsers don't allow reading the canvas on which it was
  // drawn.
  image.crossOrigin = 'anonymous'
  image.src = url
  try {
    await image.decode()
  } catch {
    throw new Error('Unable to load screenshot')
  }
  return image
}
export async function copyCanvasToClipboard(canvas: HTMLCanvasElement): Promise<void> {
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Unable to read image pixels')
  const [width, height] = [Math.max(1, canvas.width), Math.max(1, canvas.height)]
  const rgba = new Uint8Array(context.getImageData(0, 0, width, height).data)
  await getActivePlatformAdapter().clipboard.writeImage({ rgba, width, height })
}
export function canvasToPng(canvas: HTMLCanvasElement): AnnotatedImage {
  const [, dataBase64 = ''] = canvas.toDataURL('image/png').split(',')
  return { dataBase64, width: canvas.width, height: canvas.height }
}
