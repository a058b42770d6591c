/** The wheel of a mouse moves a row that shows no scroll bar; what goes sideways itself is left to the browser. */
export function scrollSideways(event: WheelEvent): void {
  const row = event.currentTarget as HTMLElement
  if (event.deltaX || event.ctrlKey) return
  const before = row.scrollLeft
  row.scrollLeft += event.deltaY
  if (row.scrollLeft !== before) event.preventDefault()
}
