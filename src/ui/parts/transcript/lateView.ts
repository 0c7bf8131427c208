import { type ComponentType, createElement, lazy, type ReactNode, useState } from 'react';

/** A view whose code loads when it is first needed. Unlike React's `lazy`, it draws at once when the code is there. */
export class LateView<Props extends object> {
  readonly #import: () => Promise<ComponentType<Props>>;
  readonly #late = lazy(async () => ({ default: await this.load() }));
  #loaded: ComponentType<Props> | undefined;

  constructor(importView: () => Promise<ComponentType<Props>>) {
    this.#import = importView;
  }

  async load(): Promise<ComponentType<Props>> {
    this.#loaded ??= await this.#import();
    return this.#loaded;
  }

  readonly View = (props: Props): ReactNode => {
    // Another component when the code has come would begin without the state of this one.
    const [component] = useState(() => this.#loaded ?? (this.#late as unknown as ComponentType<Props>));
    return createElement(component, props);
  };
}
