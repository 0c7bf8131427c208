const MAX_TYPED_TEXT = 40;
const MAX_ADDRESS = 50;

type Args = Record<string, unknown>;

/** A step in two or three words, for steps whose agent did not say what they were for. */
export function actionLabel(actionName: string, args?: Args): string {
  const label = args && LABELS.get(actionName)?.(args);
  return label || actionName.replaceAll('_', ' ');
}

const typed = ({ text }: Args) =>
  typeof text === 'string' && text ? `Type '${shorten(text, MAX_TYPED_TEXT)}'` : 'Type text';
const credential = () => 'Enter credential';
const screenshot = () => 'Screenshot';

const LABELS = new Map<string, (args: Args) => string>(
  Object.entries({
    type_text_at: typed,
    set_focused_input_value: typed,
    mobile_type_text: typed,
    click_at: () => 'Click',
    double_click_at: () => 'Double-click',
    right_click_at: () => 'Right-click',
    hover_at: () => 'Hover',
    type_project_credential_at: credential,
    mobile_type_credential: credential,
    navigate: ({ url }) => (url ? `Navigate to ${pathOf(String(url))}` : 'Navigate'),
    scroll_document: ({ direction }) => `Scroll ${direction || 'page'}`,
    scroll_at: ({ direction }) => `Scroll ${direction || ''}`,
    scroll_to_bottom: () => 'Scroll to bottom',
    key_combination: ({ keys }) => `Press ${keys || 'keys'}`,
    upload_file: () => 'Upload file',
    drag_and_drop: () => 'Drag and drop',
    wait: ({ seconds }) => (seconds ? `Wait ${seconds}s` : 'Wait'),
    wait_for_element: () => 'Wait for element',
    go_back: () => 'Go back',
    go_forward: () => 'Go forward',
    screenshot,
    mobile_screenshot: screenshot,
    full_page_screenshot: () => 'Full page screenshot',
    mobile_tap: () => 'Tap',
    mobile_long_press: () => 'Long press',
    mobile_swipe: ({ direction }) => `Swipe ${direction || ''}`,
    mobile_press_button: ({ button }) => `Press ${button || 'button'}`,
    mobile_launch_app: () => 'Launch app',
    mobile_clear_app_data: () => 'Clear app data',
  }),
);

function shorten(text: string, length: number): string {
  return text.length > length ? `${text.slice(0, length - 1)}…` : text;
}

function pathOf(url: string): string {
  return URL.parse(url)?.pathname ?? url.slice(0, MAX_ADDRESS);
}
