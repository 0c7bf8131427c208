/*
 * Produces the rules for operating form elements, one list entry for each kind of control, as part
 * of the failure handling prompt. Most of the text is fixed; `getPlatformInfo` supplies only the
 * modifier key for multi-select lists. A recurring pattern is to act, then check a field of the
 * result such as `valueAfter` or `fileCount`, because a click or an input alone does not prove
 * that the value was taken.
 */
import { getPlatformInfo } from '../../hostPlatform.ts';

/** One rule for each kind of form element. The platform decides only the key that adds to a selection. */
export function formElementRules(platform?: string): string {
  const { multiSelectModifier } = getPlatformInfo(platform);
  // The modifier is used twice in different forms: unchanged as the tool's argument, and here as
  // the name on the key. "Meta" gives `modifiers` ["Meta"] (Cmd+click); every other value is shown
  // as Ctrl.
  const key = multiSelectModifier === 'Meta' ? 'Cmd' : 'Ctrl';
  // Native selects and file inputs share a trait that the agent would not expect: the click opens
  // nothing and instead returns what the next call needs, the options or the suggested files.
  // Custom dropdowns do open, so they need a rule of their own.
  return `- Text inputs: \`type_text_at\`. Checkboxes and radio buttons: \`click_at\` toggles them.
- Native selects: \`click_at\` opens no list. It answers with \`elementType\` "select", \`valueBefore\` and \`availableOptions\`. Then call \`set_focused_input_value\` with the exact option text and check \`valueAfter\`. Never type into a select or click its options.
- Custom dropdowns (role combobox, as in MUI, Ant Design or Radix): the options float outside the form, and clicking one may highlight it without applying it. When a clicked option reverts on the next action, stop clicking: \`click_at\` the combobox, type the option text with \`type_text_at\`, press Enter with \`key_combination\` and check that the value stuck. Alternative: \`set_focused_input_value\` on the combobox, then Enter.
- Multi-select list boxes: \`click_at\` the first option, and each further one with \`modifiers\` ["${multiSelectModifier}"] (${key}+click).
- Native date and time inputs: focus with \`click_at\`, then \`set_focused_input_value\` in ISO form: date "2026-02-15", time "14:30" (24-hour), datetime-local "2026-02-15T14:30". \`valueAfter\` must equal your input; when it is empty, the format was wrong. Never use \`key_combination\` or \`type_text_at\` on these inputs.
- Custom date pickers: click through them. Open the picker, move with the month and year arrows, click the day, pick the time from its list, verify the field.
- File inputs: \`click_at\` opens no dialog. It answers with \`elementType\` "file", \`accept\`, \`multiple\` and \`suggestedFiles\`. Then call \`upload_file\` and check that \`fileCount\` is the expected number. Never type into a file input.
- Upload areas and drop zones with a hidden file input: click the area once, then call \`upload_file\` directly. It finds the hidden input itself. Do not hunt for the input with \`run_js\` and do not keep clicking: that makes no progress and gets the run force-stopped.
- Files to upload, in STRICT priority: 1. the path of a "[USER-PROVIDED FILE: ... path:X]" note in the conversation; 2. paths in the user's message or PROJECT MEMORY; 3. \`suggestedFiles\`, two or more when the input takes several. Call \`exploration_blocked\` for an upload only when none of these exists. NEVER guess or fabricate file paths. NEVER attempt /tmp, /etc, /System, or any arbitrary path.`;
}
