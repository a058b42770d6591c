export interface ConflictPanel {
  /** Changes each time the panel's lines have moved. */
  readonly geometry: number
  getLineClientRect: (line: number) => DOMRect | null
  getLineNumberGutterClientRect: () => DOMRect | null
  getScrollElement: () => HTMLElement | null
}
export interface ConflictPanels {
  ours: ConflictPanel | null
  merged: ConflictPanel | null
  theirs: ConflictPanel | null
}
