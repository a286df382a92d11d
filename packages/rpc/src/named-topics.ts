import { Topic, type TopicOptions, type Unsubscribe } from '@zorlen/core';

/** One topic for each event name that somebody listens to, made and forgotten as listeners come and go. */
export class NamedTopics {
  readonly #topics = new Map<string, Topic<unknown>>();
  readonly #optionsOf: (name: string) => TopicOptions;

  constructor(optionsOf: (name: string) => TopicOptions) {
    this.#optionsOf = optionsOf;
  }

  has(name: string): boolean {
    return this.#topics.has(name);
  }

  subscribe(name: string, handler: (event: unknown) => void): Unsubscribe {
    const topic = this.#topics.get(name) ?? new Topic<unknown>(this.#optionsOf(name));
    this.#topics.set(name, topic);
    const unsubscribe = topic.subscribe(handler);
    return () => {
      unsubscribe();
      // A later listener may have made a new topic of this name.
      if (topic.size === 0 && this.#topics.get(name) === topic) this.#topics.delete(name);
    };
  }

  emit(name: string, event: unknown): void {
    this.#topics.get(name)?.emit(event);
  }

  dispose(): void {
    for (const topic of this.#topics.values()) topic.dispose();
    this.#topics.clear();
  }
}
