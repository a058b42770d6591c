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

/** What is asked is read from its title to its buttons. */
const QUESTIONS = '[role="dialog"], [role="alertdialog"]'

/** The first of `places` at which no field lies under a message, or at least no question and not the field that has the keyboard. */
export function findNoticePlace(places: readonly NoticePlace[], holder: Element | null): NoticePlace {
  const parts = [...document.querySelectorAll(`${FIELDS}, ${QUESTIONS}`)]
    .filter(part => part.checkVisibility({ visibilityProperty: true }) && !part.closest('[inert]'))
    .map(part => {
      const isQuestion = part.matches(QUESTIONS)
      const { bottom, left, right, top } = part.getBoundingClientRect()
      const end = isQuestion ? bottom : Math.min(bottom, top + WRITTEN_HEIGHT)
      return { left, right, top, end, weight: isQuestion || part === holder ? 100 : 1 }
    })
  const cost = (place: NoticePlace) => {
    const { bottom, left, right, top } = boxAt(place)
    const covered = parts.filter(
      part => part.left < right && part.right > left && part.top < bottom && part.end > top,
    )
    return covered.reduce((sum, { weight }) => sum + weight, 0)
  }
  return places.reduce((best, place) => (cost(place) < cost(best) ? place : best))
}
