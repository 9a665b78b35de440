// Says why a question has no answer, or only an old one.
import type { Question } from "../latest";
import { Button } from "./Button";
import { Notice } from "./Notice";

export const Unanswered = ({ question }: { question: Question }) =>
    question.failure.value ? (
        <Notice
            bad
            way={
                <Button harmless act={question.ask}>
                    再试一次
                </Button>
            }
        >
            {question.failure.value}
        </Notice>
    ) : null;
