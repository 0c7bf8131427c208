// What an iPhone shows, by the program that drives it from the inside. The device server would leave out what is disabled,
// links, and the fields of passwords and long texts, and a verdict may be about just that.
import type { Rectangle, ScreenElement } from '@zorvanta/engine-core';

/** All texts can be null. */
export interface IphoneView extends Pick<ScreenElement, 'type' | 'label' | 'name' | 'value' | 'rect'> {
  isVisible?: string;
  isEnabled?: string;
  children?: IphoneView[];
}

const SHOWN =
  /^(?:Button|Icon|Image|Link|SearchField|SecureTextField|Slider|StaticText|Switch|TextField|TextView|Toggle)$/;

const SCROLLS = /^(?:CollectionView|ScrollView|Table|TextView)$/;

/**
 * In apps made with React Native and Flutter, most of what takes taps has no kind, and the words of its parts as its own. What
 * holds parts only repeats them, and what stands bare in a list is the bar that scrolls it.
 */
const isDrawnButton = ({ type, label, children = [] }: IphoneView, holder: string): boolean =>
  (type === 'Cell' || (type === 'Other' && !SCROLLS.test(holder))) && !!label && children.length === 0;

export function elementsOnIphone(view: IphoneView, inPage = false, holder = ''): ScreenElement[] {
  const { rect, isVisible, isEnabled, children = [] } = view;
  const type = !inPage && isDrawnButton(view, holder) ? 'Button' : (view.type ?? '');
  // Pages ask by alerts that look like the app's.
  const isPage = type === 'WebView' || type === 'Alert';
  const inside = children.flatMap(child => elementsOnIphone(child, inPage || isPage, type));
  // One that still loads has no parts yet.
  if (type === 'WebView' && inside.length === 0 && isVisible === '1') return [{ type, rect, inPage: true }];
  if (!SHOWN.test(type) || isVisible !== '1' || !isOnScreen(rect)) return inside;
  const [label, name, value] = [view.label, view.name, view.value].map(text => text ?? undefined);
  const element: ScreenElement = {
    // On Android, this is the name of a plain text.
    type: type === 'TextView' ? 'TextArea' : type,
    ...{ label, name, value, rect },
    ...(isEnabled === '0' && { enabled: false }),
    ...(type === 'Link' && { clickable: true }),
    ...(inPage && { inPage }),
  };
  return [element, ...inside];
}

const isOnScreen = (rect: Rectangle | undefined): boolean => rect !== undefined && rect.x >= 0 && rect.y >= 0;
