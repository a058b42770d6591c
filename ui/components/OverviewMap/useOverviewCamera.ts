/*
 * Holds the position and scale of a map that can be panned and zoomed, and turns wheel and pointer
 * input into changes of that camera. A zoom leaves a target scale and a released drag leaves a
 * velocity; one frame loop moves the camera by both until nothing is left to do. animateTo runs
 * its own timed flight outside that loop, so a new press, a zoom or stopMotion ends the flight
 * before anything else moves the camera. With reduced motion the camera jumps to its result
 * instead.
 */
import { useElementSize, useEventListener, usePreferredReducedMotion } from '@vueuse/core'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, shallowRef } from 'vue'
import {
  cameraAt,
  clamp,
  contentSize,
  fitScale,
  gridPointAt,
  type OverviewCamera,
  type OverviewMetrics,
  type OverviewShape,
  panBounds,
  type Point,
  type Range,
  type Rectangle,
  type Size,
} from '@/model/workspace/tabs/overview-map.ts'
import {
  approachScale,
  createVelocityTracker,
  dragWithRubberBand,
  stepInertialAxis,
} from '@/model/workspace/tabs/overview-motion.ts'

/**
 * Caps the time one step may cover. After a pause of 5000 ms between frames, the movement advances
 * by 64 ms instead of leaping.
 */
const LONGEST_FRAME_MS = 64
const ANIMATION_MS = 180
const DRAG_PX = 4
const WHEEL_RATE = 0.0015
/**
 * Indexed by the deltaMode of a wheel event, which is 0 for pixels, 1 for lines and 2 for pages. A
 * delta of 3 lines counts as 3 * 16 = 48 pixels.
 */
const PIXELS_OF_MODE = [1, 16, 800]

export interface UsedOverviewCamera {
  camera: Readonly<Ref<OverviewCamera>>
  viewportSize: ComputedRef<Size>
  panning: Readonly<Ref<boolean>>
  reduced: ComputedRef<boolean>
  stopMotion: () => void
  setCamera: (next: OverviewCamera) => void
  animateTo: (next: OverviewCamera) => Promise<void>
  zoomBy: (factor: number) => void
  cameraFor: (padding: number) => OverviewCamera
  ensureVisible: (rectangle: Rectangle) => void
  isVisible: (rectangle: Rectangle, margin?: number) => boolean
}

export function useOverviewCamera(options: {
  viewport: Readonly<Ref<HTMLElement | null>>
  limits: () => Range
  metrics: () => OverviewMetrics
  shape: () => OverviewShape
}): UsedOverviewCamera {
  const { viewport, limits, metrics, shape } = options
  const camera = shallowRef<OverviewCamera>({ x: 0, y: 0, scale: 1 })
  const { width, height } = useElementSize(viewport)
  const viewportSize = computed(() => ({ width: width.value, height: height.value }))
  const preference = usePreferredReducedMotion()
  const reduced = computed(() => preference.value === 'reduce')
  const panning = ref(false)
  const center = (): Point => ({ x: width.value / 2, y: height.value / 2 })
  const bounds = (scale: number) => panBounds(shape(), metrics(), viewportSize.value, scale)

  function set(next: OverviewCamera): void {
    // Assigning a new object triggers a shallowRef even if its fields are equal, so an unchanged
    // camera is dropped here to spare its watchers.
    const { x, y, scale } = camera.value
    if (x !== next.x || y !== next.y || scale !== next.scale) camera.value = next
  }

  // The animation loop does all movements, and ends when nothing moves.
  let velocity: Point = { x: 0, y: 0 }
  let zoom: { scale: number; anchor: Point } | null = null
  let isGrabbed = false
  let frame = 0
  let lastFrame = 0
  function step(now: number): void {
    // A frame's timestamp can be earlier than the performance.now() that run stored, so negative
    // differences become 0.
    const elapsed = clamp(now - lastFrame, { min: 0, max: LONGEST_FRAME_MS })
    lastFrame = now
    frame = 0
    let next = camera.value
    if (zoom) {
      // The grid point under the anchor is read again in each step, so the zoom stays centered on
      // the anchor even if a drag moved the camera since the last frame.
      const grid = gridPointAt(metrics(), next, zoom.anchor)
      const scale = approachScale(next.scale, zoom.scale, elapsed)
      next = cameraAt(metrics(), grid, zoom.anchor, scale)
      if (scale === zoom.scale) zoom = null
    }
    let settled = true
    // While the pointer holds the map, the pointermove handler sets the position. Inertia has to
    // wait, but a zoom can go on.
    if (!isGrabbed) {
      // The range depends on the scale, so it is taken after the zoom has changed it.
      const range = bounds(next.scale)
      const x = stepInertialAxis({ pos: next.x, vel: velocity.x }, range.x, elapsed)
      const y = stepInertialAxis({ pos: next.y, vel: velocity.y }, range.y, elapsed)
      velocity = { x: x.vel, y: y.vel }
      settled = x.settled && y.settled
      next = { ...next, x: x.pos, y: y.pos }
    }
    set(next)
    if (zoom || !settled) frame = requestAnimationFrame(step)
  }
  function run(): void {
    // A nonzero frame means a step is already scheduled. A second one would move the camera twice
    // per frame.
    if (frame) return
    lastFrame = performance.now()
    frame = requestAnimationFrame(step)
  }
  // Hands the camera back after a drag. Normally the loop carries on with the given speed, and it
  // runs even at speed 0 so that the axes can settle. With reduced motion the speed is ignored and
  // the position is clamped into its range at once.
  function release(speed: Point): void {
    isGrabbed = false
    if (!reduced.value) {
      velocity = speed
      return run()
    }
    const { x, y, scale } = camera.value
    const range = bounds(scale)
    set({ x: clamp(x, range.x), y: clamp(y, range.y), scale })
  }

  let endAnimation: (() => void) | null = null
  // Ends a flight where it is, without going to its target, and resolves its promise. Pending zoom
  // and velocity are dropped too, so no later step can overwrite a camera that is set next.
  function stopMotion(): void {
    endAnimation?.()
    cancelAnimationFrame(frame)
    frame = 0
    velocity = { x: 0, y: 0 }
    zoom = null
    isGrabbed = false
  }
  function setCamera(next: OverviewCamera): void {
    stopMotion()
    set(next)
  }
  // Flies to a camera by moving the grid point at the viewport's center and the scale together.
  // The promise also resolves when the flight is interrupted, so a caller can't take it as proof
  // of arrival.
  function animateTo(next: OverviewCamera): Promise<void> {
    stopMotion()
    if (reduced.value) {
      set(next)
      return Promise.resolve()
    }
    const anchor = center()
    const from = camera.value
    const [first, last] = [gridPointAt(metrics(), from, anchor), gridPointAt(metrics(), next, anchor)]
    const begin = performance.now()
    return new Promise(resolve => {
      let running = 0
      const end = () => {
        cancelAnimationFrame(running)
        clearTimeout(safety)
        endAnimation = null
        resolve()
      }
      const arrive = () => {
        set(next)
        end()
      }
      // Browsers can hold back animation frames, for example in a hidden page. The timer then
      // completes the flight, so the promise can't hang.
      const safety = setTimeout(arrive, ANIMATION_MS + 100)
      const draw = (now: number) => {
        const share = clamp((now - begin) / ANIMATION_MS, { min: 0, max: 1 })
        if (share === 1) return arrive()
        const eased = 1 - (1 - share) ** 3
        const between = (a: number, b: number) => a + (b - a) * eased
        // Scales are blended as logarithms, so zooming feels even at any size. From 1 to 4, half
        // of the time gives eased = 1 - 0.5 ** 3 = 0.875 and a scale of 4 ** 0.875, about 3.36.
        const scale = Math.exp(between(Math.log(from.scale), Math.log(next.scale)))
        const grid = { x: between(first.x, last.x), y: between(first.y, last.y) }
        set(cameraAt(metrics(), grid, anchor, scale))
        running = requestAnimationFrame(draw)
      }
      running = requestAnimationFrame(draw)
      endAnimation = end
    })
  }
  function zoomBy(factor: number, anchor = center()): void {
    endAnimation?.()
    const { scale } = camera.value
    // Quick calls build on the pending target rather than the scale shown so far. Two calls with
    // 1.2 from scale 1 aim at 1.44, even if no frame was drawn between them.
    const target = clamp((reduced.value ? scale : (zoom?.scale ?? scale)) * factor, limits())
    if (reduced.value) {
      zoom = null
      set(cameraAt(metrics(), gridPointAt(metrics(), camera.value, anchor), anchor, target))
      // Here release just clamps the position for the new scale. During a drag that waits until
      // the pointer is let go.
      if (!isGrabbed) release(velocity)
    } else if (zoom || target !== scale) {
      zoom = { scale: target, anchor }
      run()
    }
  }

  useEventListener(
    viewport,
    'wheel',
    event => {
      const { ctrlKey, deltaMode, deltaX, deltaY, metaKey } = event
      const delta = (Math.abs(deltaX) > Math.abs(deltaY) ? deltaX : deltaY) * PIXELS_OF_MODE[deltaMode]!
      if (!delta) return
      event.preventDefault()
      const { left, top } = viewport.value!.getBoundingClientRect()
      // A wheel delta of 100 gives exp(-0.15), about 0.86, and -100 gives about 1.16, so opposite
      // turns cancel out. With Ctrl or Meta held, the event is consumed but the map doesn't zoom.
      if (!ctrlKey && !metaKey)
        zoomBy(Math.exp(-WHEEL_RATE * delta), { x: event.clientX - left, y: event.clientY - top })
    },
    { passive: false },
  )

  const tracker = createVelocityTracker()
  let press: (Point & { id: number; travelled: number; caught: boolean }) | null = null
  let suppressesClick = false
  useEventListener(viewport, 'pointerdown', event => {
    const { button, clientX: x, clientY: y, pointerId: id, timeStamp } = event
    if (button !== 0 && button !== 1) return
    suppressesClick = false
    endAnimation?.()
    // caught must be read before the velocity is cleared in the next statement, as it records that
    // this press stopped a moving map.
    press = { id, x, y, travelled: 0, caught: velocity.x !== 0 || velocity.y !== 0 }
    velocity = { x: 0, y: 0 }
    isGrabbed = true
    tracker.reset()
    tracker.add(timeStamp, { x, y })
    if (button !== 1) return
    event.preventDefault()
    panning.value = true
  })
  useEventListener(window, 'pointermove', event => {
    const { clientX: x, clientY: y, pointerId, timeStamp } = event
    if (press?.id !== pointerId) return
    const by = { x: x - press.x, y: y - press.y }
    // The length of the path counts, not the distance from the start: 3 px right and 3 px back
    // make 6, which is a drag.
    press = { ...press, x, y, travelled: press.travelled + Math.hypot(by.x, by.y) }
    if (!panning.value && press.travelled > DRAG_PX) {
      panning.value = true
      // Capture sends later pointer events to the viewport, so it waits until the press has become
      // a drag and a plain click still reaches its tile.
      viewport.value?.setPointerCapture(pointerId)
    }
    if (!panning.value) return
    tracker.add(timeStamp, { x, y })
    const { scale, ...at } = camera.value
    const range = bounds(scale)
    const drag = (axis: 'x' | 'y', length: number) =>
      reduced.value
        ? clamp(at[axis] + by[axis], range[axis])
        : dragWithRubberBand(at[axis], by[axis], range[axis], length)
    set({ x: drag('x', width.value), y: drag('y', height.value), scale })
  })
  for (const type of ['pointerup', 'pointercancel'] as const)
    useEventListener(window, type, ({ pointerId, timeStamp }) => {
      if (press?.id !== pointerId) return
      // Has to come before panning is reset below, since it decides whether the click that follows
      // is swallowed.
      suppressesClick = panning.value || press.caught
      press = null
      release(type === 'pointerup' && panning.value ? tracker.velocity(timeStamp) : { x: 0, y: 0 })
      panning.value = false
    })
  // Ignore the click at the end of a drag, or one that only stops the movement. Neither may open a tile.
  for (const type of ['click', 'auxclick'] as const)
    useEventListener(
      viewport,
      type,
      event => {
        if (!suppressesClick) return
        suppressesClick = false
        event.preventDefault()
        event.stopPropagation()
      },
      { capture: true },
    )
  onScopeDispose(stopMotion)

  // Takes viewport coordinates. A positive margin also accepts rectangles just outside: with 50,
  // one that ends at -30 counts, as -30 + 50 > 0.
  function isVisible({ left, top, width: w, height: h }: Rectangle, margin = 0): boolean {
    const across = left - margin < width.value && left + w + margin > 0
    return across && top - margin < height.value && top + h + margin > 0
  }
  return {
    camera,
    viewportSize,
    panning,
    reduced,
    stopMotion,
    setCamera,
    animateTo,
    zoomBy,
    isVisible,
    cameraFor(padding) {
      const scale = clamp(fitScale(shape(), metrics(), viewportSize.value, padding), limits())
      const content = contentSize(shape(), metrics(), scale)
      // Centers the content. If the limits keep the scale too large to fit, the offsets become
      // negative and both sides overflow equally.
      return { x: (width.value - content.width) / 2, y: (height.value - content.height) / 2, scale }
    },
    ensureVisible({ left, top, width: w, height: h }) {
      if (left >= 0 && top >= 0 && left + w <= width.value && top + h <= height.value) return
      const { x, y, scale } = camera.value
      const middle = center()
      // Centers the rectangle at the same scale. In a viewport 800 wide, a rectangle at 900 with
      // width 100 shifts x by 400 - 950 = -550.
      void animateTo({ x: x + middle.x - (left + w / 2), y: y + middle.y - (top + h / 2), scale })
    },
  }
}
