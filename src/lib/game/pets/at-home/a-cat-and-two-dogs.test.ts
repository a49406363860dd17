import { testHalfAnHour } from "../testing/half-an-hour.ts";

testHalfAnHour("a cat and two dogs");
