/** The keyboard comes with the cursor and covers what lies beneath. Whoever taps there writes a letter. */
export const KEYBOARD = `(() => {
  const FIELDS = 'textarea, [contenteditable="true"], input:not([type="checkbox"], [type="radio"], [type="range"], [type="file"], [type="button"], [type="submit"], [type="reset"], [type="image"])';
  let board;
  const hide = () => {
    board?.remove();
    board = undefined;
  };
  const show = event => {
    const [field] = event.composedPath();
    if (board || !field.matches?.(FIELDS)) return;
    board = document.createElement('div');
    board.ariaHidden = 'true';
    board.style = 'position: fixed; inset: 60% 0 0; z-index: 2147483647; background: #cfd8dc';
    board.addEventListener('mousedown', press => press.preventDefault());
    board.addEventListener('click', () => document.execCommand('insertText', false, 'g'));
    document.documentElement.append(board);
  };
  addEventListener('focusin', show);
  addEventListener('click', show);
  addEventListener('focusout', hide);
  const top = () => {
    const { scale, offsetTop } = visualViewport;
    return board && (board.getBoundingClientRect().top - offsetTop) * scale;
  };
  globalThis.standPhoneKeyboard = { top, hide };
})()`;
