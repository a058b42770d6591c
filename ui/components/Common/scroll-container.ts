/** What scrolls up and down with an element: the innermost around it that has anything out of sight. */
export function findScrollContainer(element: Element | null): Element | null {
  for (let around = element; around; around = around.parentElement)
    if (around.scrollHeight > around.clientHeight && /auto|scroll/.test(getComputedStyle(around).overflowY))
      return around
  return null
}
