/**
 * Names the tools of the screenshot annotator and lists the label, icon and selecting command of
 * each.
 */
export type AnnotationTool = 'pen' | 'select' | 'rect' | 'ellipse' | 'arrow' | 'text' | 'crop' | 'eraser'

/**
 * When adding a tool, change both the type and this list. TypeScript rejects an entry whose `tool`
 * isn't in the type, but doesn't report a tool that has no entry here.
 */
export const annotationTools: readonly {
  tool: AnnotationTool
  label: string
  icon: string
  command: string
}[] = [
  { tool: 'pen', label: 'Pen', icon: 'i-lucide-pencil', command: 'selectScreenshotToolPen' },
  {
    tool: 'select',
    label: 'Select',
    icon: 'i-lucide-mouse-pointer-2',
    command: 'selectScreenshotToolSelect',
  },
  { tool: 'rect', label: 'Rectangle', icon: 'i-lucide-square', command: 'selectScreenshotToolRect' },
  { tool: 'ellipse', label: 'Ellipse', icon: 'i-lucide-circle', command: 'selectScreenshotToolEllipse' },
  { tool: 'arrow', label: 'Arrow', icon: 'i-lucide-arrow-up-right', command: 'selectScreenshotToolArrow' },
  { tool: 'text', label: 'Text', icon: 'i-lucide-type', command: 'selectScreenshotToolText' },
  { tool: 'crop', label: 'Crop', icon: 'i-lucide-crop', command: 'selectScreenshotToolCrop' },
  { tool: 'eraser', label: 'Erase', icon: 'i-lucide-eraser', command: 'selectScreenshotToolEraser' },
]
