import { act, fireEvent, render, screen } from '@testing-library/react';
import { type ReactElement, useState } from 'react';
import { expect, it, vi } from 'vitest';
import { Slider } from './choices';

Element.prototype.setPointerCapture ??= () => {};
Element.prototype.hasPointerCapture ??= () => true;
Element.prototype.releasePointerCapture ??= () => {};

function Keywords({ onStore }: { onStore: (value: number) => void }): ReactElement {
  const [value, setValue] = useState(10);
  return <Slider label="Keywords" value={value} onValueChange={setValue} onValueCommit={onStore} />;
}

it('a slider goes back when the finger scrolls, also before the page has shown what it set', () => {
  const onStore = vi.fn();
  render(<Keywords onStore={onStore} />);
  const knob = screen.getByRole('slider', { name: 'Keywords' });
  const now = (scroll: () => void) => scroll();
  // In "act", nothing is drawn before the end.
  for (const play of [now, act]) {
    fireEvent.pointerDown(knob);
    play(() => {
      fireEvent.pointerMove(knob);
      fireEvent.pointerCancel(knob);
    });
    fireEvent.lostPointerCapture(knob);
    expect(knob.ariaValueNow).toBe('10');
  }
  expect(onStore.mock.calls).toEqual([[10], [10]]);
});

it('a mouse that is let go over a slider later brings back nothing', () => {
  render(<Keywords onStore={vi.fn()} />);
  const knob = screen.getByRole('slider', { name: 'Keywords' });
  fireEvent.pointerDown(knob, { pointerType: 'touch' });
  fireEvent.pointerMove(knob, { pointerType: 'touch', clientY: 50 });
  fireEvent.pointerUp(knob, { pointerType: 'touch' });
  fireEvent.keyDown(knob, { key: 'End' });
  fireEvent.pointerUp(knob, { pointerType: 'mouse' });
  expect(knob.ariaValueNow).toBe('100');
});
