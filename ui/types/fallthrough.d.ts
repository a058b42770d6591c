// Attributes and listeners that can be set on every component. Vue passes them on to the component's root element.
declare module 'vue' {
  interface ComponentCustomProps {
    id?: string
    title?: string
    role?: string
    tabindex?: number | string
    inert?: boolean
    onClick?: (event: MouseEvent) => unknown
    onDblclick?: (event: MouseEvent) => unknown
    onAuxclick?: (event: MouseEvent) => unknown
    onContextmenu?: (event: MouseEvent) => unknown
    onMouseenter?: (event: MouseEvent) => unknown
    onMouseleave?: (event: MouseEvent) => unknown
    onMousedown?: (event: MouseEvent) => unknown
    onPointerdown?: (event: PointerEvent) => unknown
    onPointerenter?: (event: PointerEvent) => unknown
    onPointerleave?: (event: PointerEvent) => unknown
    onKeydown?: (event: KeyboardEvent) => unknown
    onKeyup?: (event: KeyboardEvent) => unknown
    onFocus?: (event: FocusEvent) => unknown
    onBlur?: (event: FocusEvent) => unknown
    onFocusin?: (event: FocusEvent) => unknown
    onFocusout?: (event: FocusEvent) => unknown
    draggable?: boolean | 'true' | 'false'
    onDragstart?: (event: DragEvent) => unknown
    onDragenter?: (event: DragEvent) => unknown
    onDragover?: (event: DragEvent) => unknown
    onDragleave?: (event: DragEvent) => unknown
    onDrop?: (event: DragEvent) => unknown
  }
}

export {}
