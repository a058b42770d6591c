import { FIELDS } from '@/platform/hand.ts'

/** Where messages may stand over the workspace. */
export type NoticePlace = 'top' | 'corner' | 'middle'

const WIDTH = 576
const HEIGHT = 120
/** In a whole page of text mostly its beginning is seen, and written in. */
const WRITTEN_HEIGHT = 240
const TOP_PX = 80

function boxAt(place: NoticePlace): DOMRect {
  const center = (innerWidth - WIDTH) / 2
  if (place === 'top') return new DOMRect(center, TOP_PX, WIDTH, HEIGHT)
  if (place === 'middle') return new DOMRect(center, innerHeight * 0.4, WIDTH, HEIGHT)
  return new DOMRect(innerWidth - WIDTH, innerHeight - HEIGHT, WIDTH, HEIGHT)
}

/** The first of `places` at which no field lies under a message, or at least not the one that has the keyboard. */
export function findNoticePlace(places: readonly NoticePlace[], holder: Element | null): NoticePlace {
  const fields = [...document.querySelectorAll(FIELDS)]
    .filter(field => field.checkVisibility({ visibilityProperty: true }) && !field.closest('[inert]'))
    .map(field => ({ box: field.getBoundingClientRect(), weight: field === holder ? 100 : 1 }))
  const cost = (place: NoticePlace) => {
    const { bottom, left, right, top } = boxAt(place)
    const covered = fields.filter(
      ({ box }) =>
        box.left < right &&
        box.right > left &&
        box.top < bottom &&
        Math.min(box.bottom, box.top + WRITTEN_HEIGHT) > top,
    )
    return covered.reduce((sum, { weight }) => sum + weight, 0)
  }
  return places.reduce((best, place) => (cost(place) < cost(best) ? place : best))
}
