/**
 * Stands in for the account product beside the opening page. Each topic that the page asks about
 * has a file with one `answer…` function, which is called here; `session.ts` knows who is signed in.
 */
import { answerActions } from "./actions.ts";
import { answerEntrance } from "./entrance.ts";
import { answerPlaces } from "./places.ts";
import { answerSession } from "./session.ts";

answerActions();
answerEntrance();
answerPlaces();
answerSession();
