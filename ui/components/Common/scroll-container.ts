/** The innermost element around `element` that can be scrolled vertically. */
export function findScrollContainer(element: Element | null): Element | null {
  for (let around = element; around; around = around.parentElement)
    if (around.scrollHeight > around.clientHeight && /auto|scroll/.test(getComputedStyle(around).overflowY))
      return around
  return null
}
