// The browser's vocabulary. Models write these arguments, so the service checks what it relies on.

/** An element by name, by its reference in the page outline, or by a point; the first one given counts. */
export interface ActionTarget extends ActionPoint {
  /** Visible or accessible name, looked up in the live page. */
  label?: string;
  ref?: string;
}

/** 0 to 1000 across the viewport in both axes. */
export interface ActionPoint {
  x?: number;
  y?: number;
}

type ScrollDirection = 'up' | 'down' | 'left' | 'right';

interface TypingOptions {
  /** Once, after the whole text. False when absent. */
  pressEnter?: boolean;
  /** True when absent. */
  clearBeforeTyping?: boolean;
}

interface TestingEmailContext {
  /** Text of the active plan step. Never typed: it tells whether the testing address belongs in the field. */
  stepText?: string;
}

interface DialogOptions {
  /** For the dialogs that the action leads to: "cancel", or a text for a prompt. Accepted as they are when absent. */
  dialogAnswer?: string;
}

/** What each action takes. Any of them also takes the `CommonActionArgs`. */
export interface BrowserActionArgs {
  open_web_browser: object;
  screenshot: {
    /** Look only when nothing loads any more, or after a few seconds. */
    afterLoading?: boolean;
  };
  full_page_screenshot: object;
  /** A full outline with fresh references. */
  snapshot: object;
  /** CSS pixels. */
  switch_layout: { width: number; height: number };
  navigate: { url: string };
  click_at: ActionTarget & DialogOptions & { modifiers?: ('Control' | 'Shift' | 'Alt' | 'Meta')[] };
  double_click_at: ActionTarget;
  right_click_at: ActionTarget;
  hover_at: ActionTarget;
  type_text_at: ActionTarget & TypingOptions & TestingEmailContext & { text: string };
  /** The secret never travels: the service looks it up by name. */
  type_project_credential_at: ActionTarget & TypingOptions & { credentialName: string; projectId: string };
  scroll_document: { direction: ScrollDirection };
  scroll_to_bottom: object;
  /** `magnitude` is in thousandths of the viewport. */
  scroll_at: ActionTarget & { direction: ScrollDirection; magnitude?: number };
  wait: { seconds?: number };
  wait_for_element: { textContent: string; timeoutSeconds?: number };
  go_back: object;
  go_forward: object;
  key_combination: DialogOptions & { keys: string[] };
  set_focused_input_value: TestingEmailContext & { value: string };
  drag_and_drop: ActionTarget & {
    destinationLabel?: string;
    destinationRef?: string;
    destinationX?: number;
    destinationY?: number;
  };
  /** Absolute paths. */
  upload_file: { filePaths: string[] };
  switch_tab: { tab: 'tab1' | 'tab2' };
  close_tab: object;
  http_request: {
    url: string;
    method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
    headers?: Record<string, string>;
    body?: string;
  };
  run_js: { code: string };
}

export type BrowserActionName = keyof BrowserActionArgs;

export interface CommonActionArgs extends DialogOptions {
  /** Answer with a full outline instead of the changes. */
  fullSnapshot?: boolean;
  /** It follows others in one answer, so the agent has not read yet what came of those. */
  goesOn?: boolean;
  /** The first look of a turn. The app may be another one than in the last turn. */
  beginsTurn?: boolean;
  /** What the action is for, in the model's words. */
  intent?: string;
}
