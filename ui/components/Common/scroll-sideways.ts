/** Lets a normal mouse wheel scroll a row sideways. Horizontal scrolling is left to the browser. */
export function scrollSideways(event: WheelEvent): void {
  const row = event.currentTarget as HTMLElement
  if (event.deltaX || event.ctrlKey) return
  const before = row.scrollLeft
  row.scrollLeft += event.deltaY
  if (row.scrollLeft !== before) event.preventDefault()
}
