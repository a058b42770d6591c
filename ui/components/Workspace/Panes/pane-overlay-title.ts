/** Id of the element that names an overlay pane. */
export function paneOverlayTitleId(paneId: string): string {
  return `${paneId}-overlay-title`
}
