/**
 * Stands in for the account product beside the opening page. Each topic that the page asks about
 * has a file with one `answer…` function, which is called here; `session.ts` knows who is signed in.
 */
import { answerAccountRequests } from "./account-requests.ts";
import { answerActions } from "./actions.ts";
import { answerCompanions } from "./companions.ts";
import { answerEntrance } from "./entrance.ts";
import { answerInspirationBoxes } from "./inspiration-boxes.ts";
import { answerPlaces } from "./places.ts";
import { answerAuthorSpaces } from "./profile.ts";
import { answerSession } from "./session.ts";
import { answerSpaceInteractions } from "./space-interactions.ts";
import { offerUpdates } from "./updates.ts";

answerAccountRequests();
answerActions();
answerAuthorSpaces();
answerCompanions();
answerInspirationBoxes();
answerEntrance();
answerPlaces();
answerSession();
answerSpaceInteractions();
void offerUpdates();
