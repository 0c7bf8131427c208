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

export function elementsOnIphone(view: IphoneView, inPage = false): ScreenElement[] {
  const { type = '', rect, isVisible, isEnabled, children = [] } = view;
  // Pages ask by alerts that look like the app's.
  const isPage = type === 'WebView' || type === 'Alert';
  const inside = children.flatMap(child => elementsOnIphone(child, inPage || isPage));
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
