/** What a floating window shows. */
export type FloatingTarget =
  | { kind: 'item'; itemId: string }
  | { kind: 'timer'; sessionId: string }
  | { kind: 'image'; workspaceId: string; resourceId: string }
