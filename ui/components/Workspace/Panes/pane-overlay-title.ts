/** The element that names the pane which lies over another one. */
export function paneOverlayTitleId(paneId: string): string {
  return `${paneId}-overlay-title`
}
