export function paneOverlayTitleId(paneId: string): string {
  return `${paneId}-overlay-title`
}
