import { expect, test } from 'vitest';
import { createQuit } from '../quit.ts';

/** A program with one window: `user` and `page` answer what they are asked, everything that happens is noted. */
function program({ page = true } = {}) {
  const events: string[] = [];
  const answers = { user: true };
  const quit = createQuit(
    {
      askPage: async () => {
        events.push('page asked');
        return page;
      },
      askUser: async () => {
        events.push('user asked');
        return answers.user;
      },
      endProgram: async () => {
        if ((await quit.closing()) && (await quit.finish())) events.push('ended');
      },
      cancelled: () => events.push('goes on'),
    },
    () => {},
  );
  const settle = () => new Promise((resolve) => setTimeout(resolve, 5));
  return { quit, events, answers, settle };
}

test('closing the window: the user first, then the page, then the end', async () => {
  const { quit, events, settle } = program();
  expect(await quit.closing()).toBe(false);
  expect(events).toEqual(['user asked', 'page asked']);
  expect(quit.answer({ allGood: true })).toBe(true);
  await settle();
  expect(events).toEqual(['user asked', 'page asked', 'ended']);
});

test('a page that could not save keeps the window, and is asked again the next time', async () => {
  const { quit, events, settle } = program();
  await quit.closing();
  expect(quit.answer({ allGood: false })).toBeNull();
  await quit.closing();
  await settle();
  expect(events).toEqual(['user asked', 'page asked', 'goes on', 'page asked']);
});

test('"Nie" after the page agreed: the next close asks the page to save again', async () => {
  const { quit, events, answers, settle } = program();
  answers.user = false;
  quit.request();
  await settle();
  quit.answer({ allGood: true });
  await settle();
  expect(events).toEqual(['page asked', 'user asked', 'goes on']);
  answers.user = true;
  expect(await quit.closing()).toBe(false);
  expect(events.slice(3)).toEqual(['user asked', 'page asked']);
});

test('a page that must go ends the program whatever it could save', async () => {
  const { quit, events, settle } = program();
  expect(quit.answer({ dontConfirmQuit: true, allGood: false })).toBe(true);
  await settle();
  expect(events).toEqual(['ended']);
});

test('a page that can not save is closed at once', async () => {
  const { quit, events } = program({ page: false });
  expect(await quit.closing()).toBe(true);
  expect(events).toEqual(['user asked', 'page asked']);
});

test('closing again while the question is open asks nothing more', async () => {
  const { quit, events } = program();
  await Promise.all([quit.closing(), quit.closing()]);
  expect(events).toEqual(['user asked', 'page asked']);
});

test('what is to be done last comes after the page has saved, and the program goes on when it fails', async () => {
  const { quit, events, settle } = program();
  const end = async (succeeds: boolean, saves = true) => {
    const last = async () => {
      events.push('last step');
      return succeeds;
    };
    quit.request({ unasked: true, last });
    await settle();
    quit.answer({ allGood: saves });
    await settle();
    return events.splice(0);
  };
  expect(await end(false)).toEqual(['page asked', 'last step', 'goes on']);
  await quit.closing();
  quit.answer({ allGood: false });
  expect(events.splice(0)).toEqual(['user asked', 'page asked', 'goes on']);
  expect(await end(true, false)).toEqual(['page asked', 'goes on']);
  quit.request(); // the failed step is not made up for by a later end
  await settle();
  quit.answer({ allGood: true });
  await settle();
  expect(events.splice(0)).toEqual(['page asked', 'ended']);
});
